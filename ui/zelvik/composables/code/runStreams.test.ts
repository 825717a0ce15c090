import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { outputOf } from './runOutput'
import { heldRequests, updateStreams } from './runStreams'
import { keyOf, type CodeRun } from '../../utils/code/runs'

// The streams that were opened, by run. A stream is closed by the page when its signal is aborted.
let streams: Record<string, { send(frame: string): void; end(): void; signal: AbortSignal }[]>

vi.mock('../useBridge', () => ({
  async fetchBridge(path: string, { signal }: { signal: AbortSignal }) {
    let controller: ReadableStreamDefaultController
    const body = new ReadableStream({ start: (created) => void (controller = created) })
    const send = (frame: string) => controller.enqueue(new TextEncoder().encode(`${frame}\n\n`))
    signal.addEventListener('abort', () => controller.error(signal.reason))
    const id = path.split('=')[1]!
    ;(streams[id] ??= []).push({ send, end: () => controller.close(), signal })
    return new Response(body)
  },
}))

beforeEach(() => {
  vi.useFakeTimers()
  streams = {}
})
afterEach(() => vi.useRealTimers())

const run = (id: string): CodeRun => ({
  ...{ id, workspace: '/p', task: 'x', cli: 'claude', baseBranch: '', branch: 'b', state: 'running' },
  startedAt: '2026-01-01T10:00:00Z',
})
const text = (content: string) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}`
const request = (reqId: string) => `event: permission_request\ndata: {"reqId":"${reqId}"}`
const held = (id: string) => heldRequests.get(keyOf(run(id)))?.map(({ reqId }) => reqId)
const output = (id: string) => outputOf(run(id)).text

async function update(runs: CodeRun[], onEnd = () => {}) {
  updateStreams(runs, '', onEnd)
  await vi.advanceTimersByTimeAsync(2_000)
}

test('a stream that may have missed something is replaced by one that repeats everything', async () => {
  const runs = [run('run-1')]
  await update(runs)
  for (let line = 0; line < 300; line++) streams['run-1']![0]!.send(text('.'))
  await update(runs)
  expect(streams['run-1']).toHaveLength(1) // still busy
  await update(runs)
  await update(runs)
  expect(streams['run-1']).toHaveLength(2)
  streams['run-1']![1]!.send(text('All 400 lines'))
  streams['run-1']![1]!.send(text(', and more'))
  await update(runs)
  expect(output('run-1')).toBe('All 400 lines, and more')
  expect(streams['run-1']).toHaveLength(2)
})

test('requests are held until the run ends or a new stream no longer has them', async () => {
  const runs = ['run-2', 'run-3', 'run-4'].map(run)
  await update(runs)
  expect(Object.keys(streams)).toEqual(['run-2', 'run-3'])
  streams['run-3']![0]!.send(request('a'))
  streams['run-3']![0]!.send(request('b'))
  await vi.advanceTimersByTimeAsync(10)
  await update(runs) // run-4 has its turn
  expect(streams['run-3']![0]!.signal.aborted).toBe(true)
  expect(held('run-3')).toEqual(['a', 'b'])

  updateStreams(runs, '', () => {})
  await vi.advanceTimersByTimeAsync(10)
  streams['run-3']![1]!.send(request('b'))
  await vi.advanceTimersByTimeAsync(2_000)
  expect(held('run-3')).toEqual(['b'])

  const onEnd = vi.fn()
  await update([run('run-5')], onEnd)
  expect(held('run-3')).toBeUndefined()
  streams['run-5']![0]!.end()
  await vi.advanceTimersByTimeAsync(10)
  expect(onEnd).toHaveBeenCalledOnce()
})
