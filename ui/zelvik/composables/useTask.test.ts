import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { useLatest, useTask } from './useTask'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const after = <T>(milliseconds: number, value: T) =>
  new Promise<T>((resolve) => setTimeout(() => resolve(value), milliseconds))

test('typing on asks once, and a late answer never replaces a newer one', async () => {
  let query = 'a'
  const ask = vi.fn(() => after(query === 'ab' ? 500 : 100, query))
  const found = effectScope().run(() => useLatest(ask))!

  void found.refresh(150)
  await vi.advanceTimersByTimeAsync(100)
  query = 'ab'
  void found.refresh(150)
  await vi.advanceTimersByTimeAsync(200)
  expect(ask).toHaveBeenCalledTimes(1)

  query = 'abc'
  void found.refresh(150)
  await vi.advanceTimersByTimeAsync(250)
  expect(found).toMatchObject({ answer: 'abc', busy: false })
  await vi.advanceTimersByTimeAsync(1000)
  expect(found.answer).toBe('abc')
})

test('a page that is left cancels its question', () => {
  const scope = effectScope()
  let cancelled = false
  scope.run(() => {
    void useLatest((signal) => {
      signal.addEventListener('abort', () => (cancelled = true))
      return after(100, 0)
    }).refresh()
  })
  scope.stop()
  expect(cancelled).toBe(true)
})

test('a second press does nothing, and trouble is told until the next try', async () => {
  const work = vi.fn().mockRejectedValueOnce(new Error('no access token')).mockResolvedValue('done')
  const task = useTask(work)
  expect(await Promise.all([task.run(), task.run()])).toEqual([false, false])
  expect(work).toHaveBeenCalledTimes(1)
  expect(task.trouble?.text).toBe('You are not signed in.')

  expect(await task.run()).toBe(true)
  expect(task).toMatchObject({ trouble: undefined, result: 'done', busy: false })
})
