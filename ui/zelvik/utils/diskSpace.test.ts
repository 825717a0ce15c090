import { expect, test, vi } from 'vitest'
import { hasDiskSpace } from './diskSpace'

test('only a disk that is known to be full stops writing, and typing asks about it once', async () => {
  vi.useFakeTimers()
  const answers: [answer: () => Promise<unknown>, expected: boolean][] = [
    [async () => 0, false],
    [async () => 3_000_000, false],
    [async () => 300_000_000, true],
    [() => Promise.reject('Command web_storage_free_bytes not found'), true],
    [() => new Promise(() => {}), true],
  ]
  for (const [answer, expected] of answers) {
    const invoke = vi.fn(answer)
    vi.stubGlobal('window', { zelvik: { invoke } })
    const asked = [hasDiskSpace(), hasDiskSpace()]
    await vi.advanceTimersByTimeAsync(1000)
    expect(await Promise.all(asked)).toEqual([expected, expected])
    expect(invoke).toHaveBeenCalledOnce()
    vi.advanceTimersByTime(2000)
  }
})
