import { expect, test, vi } from 'vitest'
import { iterationsOf } from '../../utils/build/iterations'
import type { CodeRun } from '../../utils/code/runs'

const engine = vi.hoisted(() => ({ texts: new Map<string, unknown>(), broken: '' as const }))
vi.mock('../../utils/database', async () => (await import('../../utils/testing/fakeDatabase')).fakeDatabase(engine))

const run = { id: 'run-1', startedAt: '2026-01-01T10:00:00Z', criteria: [{ ID: 'c1', Text: 'It ticks' }] } as CodeRun
const frame = (data: object) => ({ id: undefined, event: undefined, data: JSON.stringify(data) })

test('the steps of a build are still there after a reload, in their order', async () => {
  const before = await import('./buildFrames')
  before.beginFrames(run)
  before.receiveFrame(run, frame({ type: 'iteration', n: 1, max: 2 }))
  before.receiveFrame(run, frame({ choices: [{ delta: { content: 'Working' } }] }))
  before.receiveFrame(run, frame({ type: 'test', cmd: 'make', ok: false, output: '' }))
  await vi.waitFor(() => expect([...engine.texts.values()]).toEqual([expect.objectContaining({ length: 3 })]), 10_000)

  vi.resetModules()
  const after = await import('./buildFrames')
  after.beginFrames(run)
  after.receiveFrame(run, frame({ type: 'iteration', n: 2, max: 2 }))
  await vi.waitFor(() => expect(iterationsOf(after.framesOf(run)).map(({ n }) => n)).toEqual([1, 2]), 10_000)
})
