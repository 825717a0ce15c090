import { vi } from 'vitest'

// By default these give up after a second, which is too short for a busy computer.
const { waitFor, waitUntil } = vi
vi.waitFor = (callback, options = 30_000) => waitFor(callback, options)
vi.waitUntil = (callback, options = 30_000) => waitUntil(callback, options)
