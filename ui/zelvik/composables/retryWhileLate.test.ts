import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { retryWhileLate } from './retryWhileLate'
import { useQuery } from './useTask'

test('a tool that is late is asked again until its page is left', async () => {
  vi.useFakeTimers()
  const ask = vi.fn(async () => [{ health: { state: 'unavailable', late: true } }])
  const page = effectScope()
  const tools = page.run(() => useQuery(ask))!
  page.run(() => retryWhileLate(tools, (data) => data))
  await tools.refresh()
  await vi.advanceTimersByTimeAsync(5_000)
  expect(ask).toHaveBeenCalledTimes(3)
  page.stop()
  await vi.advanceTimersByTimeAsync(5_000)
  expect(ask).toHaveBeenCalledTimes(3)
  vi.useRealTimers()
})
