import { expect, test, vi } from 'vitest'
import { keepLine, keepState, loadRecording, storageError } from './keptRecording'
import type { Recording } from './useRecording'

const database = vi.hoisted(() => new Map<string, unknown>())
let diskIsFull = false
const writes: string[][] = []
vi.mock('idb-keyval', () => ({
  createStore: () => undefined,
  entries: async () => [...database],
  keys: async () => [...database.keys()],
  setMany: async (entries: [string, unknown][]) => {
    if (diskIsFull) throw new Error('QuotaExceededError')
    writes.push(entries.map(([key]) => key))
    entries.forEach(([key, value]) => database.set(key, value))
  },
  delMany: async (keys: string[]) => keys.forEach((key) => database.delete(key)),
}))
vi.stubGlobal('localStorage', { getItem: () => null, removeItem: () => {} })

const line = (start: number) => ({ channel: 'mic', start, text: `Words at ${start}` })
const recordingFrom = (startedAt: number): Recording => ({
  sources: { microphone: true, device: '', system: false, model: 'base' },
  sessions: [],
  transcript: { startedAt, lines: [] },
})

test('a new line is written alone, and a full disk is reported and loses none', async () => {
  vi.useFakeTimers()
  expect(await loadRecording()).toBeUndefined()
  const recording = recordingFrom(1)
  void keepState(recording)
  await vi.advanceTimersByTimeAsync(0)
  void keepLine(recording.transcript!, line(2000))
  await vi.advanceTimersByTimeAsync(0)
  expect(writes).toEqual([['recording'], ['line:1:mic:2000']])

  diskIsFull = true
  void keepLine(recording.transcript!, line(10_000))
  await vi.advanceTimersByTimeAsync(60_000)
  void keepLine(recording.transcript!, line(9000))
  expect(storageError.value?.text).toBe('The transcript cannot be stored on this computer.')
  expect((await loadRecording())!.transcript!.lines).toEqual([line(2000)])
  diskIsFull = false
  await vi.advanceTimersByTimeAsync(5000)
  expect(storageError.value).toBeUndefined()
  expect((await loadRecording())!.transcript!.lines).toEqual([line(2000), line(9000), line(10_000)])

  void keepState(recordingFrom(2))
  await vi.advanceTimersByTimeAsync(0)
  expect([...database.keys()]).toEqual(['recording'])
  vi.useRealTimers()
})
