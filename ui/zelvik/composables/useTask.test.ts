import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { rememberResult, useQuery, useTask } from './useTask'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const after = <T>(milliseconds: number, value: T) =>
  new Promise<T>((resolve) => setTimeout(() => resolve(value), milliseconds))

test('refreshes are debounced, and a late result never replaces a newer one', async () => {
  let query = 'a'
  const load = vi.fn(() => after(query === 'ab' ? 500 : 100, query))
  const found = effectScope().run(() => useQuery(load))!

  void found.refresh(150)
  await vi.advanceTimersByTimeAsync(100)
  query = 'ab'
  void found.refresh(150)
  await vi.advanceTimersByTimeAsync(200)
  expect(load).toHaveBeenCalledTimes(1)

  query = 'abc'
  void found.refresh(150)
  await vi.advanceTimersByTimeAsync(250)
  expect(found).toMatchObject({ data: 'abc', busy: false })
  await vi.advanceTimersByTimeAsync(1000)
  expect(found.data).toBe('abc')
})

test('a slow query begins with what it found last', async () => {
  const items = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
  })
  const open = () =>
    effectScope().run(() => {
      const found = useQuery(() => after(100, ['Codex']))
      rememberResult(found, 'tools')
      return found
    })!
  const first = open()
  expect(first.data).toBeUndefined()
  void first.refresh()
  await vi.advanceTimersByTimeAsync(100)
  expect(open().data).toEqual(['Codex'])
  vi.unstubAllGlobals()
})

test('leaving a page aborts its request', () => {
  const scope = effectScope()
  let cancelled = false
  scope.run(() => {
    void useQuery((signal) => {
      signal.addEventListener('abort', () => (cancelled = true))
      return after(100, 0)
    }).refresh()
  })
  scope.stop()
  expect(cancelled).toBe(true)
})

test('a second run is ignored while busy, and the error stays until the next run', async () => {
  const work = vi.fn().mockRejectedValueOnce(new Error('no access token')).mockResolvedValue('done')
  const task = useTask(work)
  expect(await Promise.all([task.run(), task.run()])).toEqual([false, false])
  expect(work).toHaveBeenCalledTimes(1)
  expect(task.error?.text).toBe('You are not signed in.')

  expect(await task.run()).toBe(true)
  expect(task).toMatchObject({ error: undefined, result: 'done', busy: false })
})
