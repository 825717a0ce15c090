import { beforeEach, expect, test, vi } from 'vitest'
import { discardRun } from './runActions'
import { codeRuns, refreshRuns, watchRuns } from './runs'
import { keyOf, type CodeRun } from '../../utils/code/runs'

const engine = vi.hoisted(() => ({ texts: new Map<string, unknown>(), broken: '' as const }))
vi.mock('../../utils/database', async () => (await import('../../utils/testing/fakeDatabase')).fakeDatabase(engine))

const answer = 'data: {"choices":[{"delta":{"content":"The answer"}}]}\n\ndata: [DONE]\n\n'
let runs: CodeRun[]
let requests: string[]
let listRequests = 0
vi.mock('../useBridge', () => ({
  sleep: (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds)),
  async requestBridge(path: string, { body }: { body?: { RunID: string } } = {}) {
    if (body) requests.push(`${path} ${body.RunID}`)
    if (path === '/code-agent/runs') ++listRequests
    return { runs }
  },
  fetchBridge: async () => new Response(runs[0]!.state === 'running' ? new ReadableStream() : answer),
}))

beforeEach(() => {
  requests = []
  engine.texts.clear()
})

const question = (startedAt: string, more: Partial<CodeRun> = {}): CodeRun => ({
  ...{ id: 'run-1', workspace: '/p', task: 'Why?', cli: 'claude', baseBranch: 'main', branch: 'b', mode: 'ask' },
  ...{ state: 'done', startedAt, finishedAt: new Date().toISOString(), ...more },
})

test('an answer is kept when the bridge has forgotten it, and discarding it spares the run with the same id', async () => {
  const first = question('2026-01-01T10:00:00Z')
  runs = [first]
  await refreshRuns()
  await vi.waitFor(() => expect([...engine.texts.values()]).toContain('The answer'), 10_000)

  const second = question('2026-01-02T10:00:00Z', { state: 'running' })
  runs = [second] // after a restart of the bridge
  await refreshRuns()
  expect(codeRuns.all).toEqual([second, first])

  await discardRun(first)
  expect(requests).toEqual([])
  expect(codeRuns.all).toEqual([second])
  expect([...engine.texts.values()]).not.toContain('The answer')
  await discardRun(second)
  expect(requests).toEqual(['/code-agent/discard run-1'])
})

test('the list is read often while a run works, and rarely while a finished one is shown', async () => {
  vi.useFakeTimers()
  vi.stubGlobal('window', { zelvik: {} })
  const requestsIn = async (minutes: number) => {
    listRequests = 0
    await vi.advanceTimersByTimeAsync(minutes * 60_000)
    return listRequests
  }
  try {
    runs = [question('2026-01-03T10:00:00Z', { state: 'running' })]
    void watchRuns()
    expect(await requestsIn(10)).toBeGreaterThan(250)
    runs = [question('2026-01-03T10:00:00Z')]
    codeRuns.shown = keyOf(runs[0]!)
    await requestsIn(10)
    expect(await requestsIn(60)).toBeLessThan(65)
  } finally {
    vi.useRealTimers()
  }
})
