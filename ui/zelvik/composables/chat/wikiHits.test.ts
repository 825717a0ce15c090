import { expect, test, vi } from 'vitest'
import { bridge } from '../useBridge'
import { findWikiHits } from './wikiHits'

test('a message is not held up by a search that waits for the embedding model', async () => {
  vi.useFakeTimers()
  bridge.port = 4711
  vi.stubGlobal('fetch', (_url: string, { signal }: RequestInit) => {
    return new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)))
  })
  const onHits = vi.fn()
  void findWikiHits('volcano').then(onHits)
  await vi.advanceTimersByTimeAsync(3000)
  expect(onHits).toHaveBeenCalledWith([])
})
