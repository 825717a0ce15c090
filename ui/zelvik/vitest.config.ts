import { defineConfig } from 'vitest/config'

// The project's own tsconfig builds on one that Nuxt generates, and the tests run without it.
export default defineConfig({ esbuild: { tsconfigRaw: '{}' } })
