import { expect, test, vi } from 'vitest'
import { keepLine, keepState, loadRecording, storageError } from './keptRecording'
import type { FakeEngine } from '../utils/testing/fakeDatabase'
import type { Recording } from './useRecording'

const engine = vi.hoisted(() => ({ texts: new Map<string, unknown>(), broken: '' as FakeEngine['broken'] }))
const writes: string[][] = []
vi.mock('../utils/database', async () => {
  const { Database } = (await import('../utils/testing/fakeDatabase')).fakeDatabase(engine)
  return {
    Database: class extends Database {
      override async write(values: Record<string, unknown>) {
        await super.write(values)
        writes.push(Object.keys(values))
      }
    },
  }
})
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

  engine.broken = 'write'
  void keepLine(recording.transcript!, line(10_000))
  await vi.advanceTimersByTimeAsync(60_000)
  void keepLine(recording.transcript!, line(9000))
  expect(storageError.value?.text).toBe('The transcript cannot be stored on this computer.')
  expect((await loadRecording())!.transcript!.lines).toEqual([line(2000)])
  engine.broken = ''
  await vi.advanceTimersByTimeAsync(5000)
  expect(storageError.value).toBeUndefined()
  expect((await loadRecording())!.transcript!.lines).toEqual([line(2000), line(9000), line(10_000)])

  void keepState(recordingFrom(2))
  await vi.advanceTimersByTimeAsync(0)
  expect([...engine.texts.keys()]).toEqual(['recording'])
  vi.useRealTimers()
})
