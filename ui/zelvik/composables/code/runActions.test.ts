import { expect, test, vi } from 'vitest'
import { promoteRun, promotionOf } from './runActions'
import type { CodeRun } from '../../utils/code/runs'

const replies = [
  { pushed: true, branch: 'b', prURL: 'https://git.example/pr/1' },
  { pushed: true, branch: 'b' },
]
vi.stubGlobal('localStorage', { setItem() {} })
vi.mock('../useBridge', () => ({ requestBridge: async () => replies.shift() }))

test('a push counts until the run has changed again', async () => {
  const first = {
    ...{ id: 'run-1', workspace: '/p', task: 'x', cli: 'claude', baseBranch: 'main', branch: 'b', state: 'done' },
    ...{ startedAt: '2026-01-01T10:00:00Z', finishedAt: '2026-01-01T11:00:00Z' },
  } as CodeRun
  await promoteRun(first)
  expect(promotionOf(first)?.prURL).toBe('https://git.example/pr/1')

  const resumed = { ...first, finishedAt: '2026-01-01T12:00:00Z' }
  expect(promotionOf(resumed)).toBeUndefined()
  await promoteRun(resumed)
  expect(promotionOf(resumed)?.prURL).toBe('https://git.example/pr/1') // git has updated it
})
