import { expect, test, vi } from 'vitest'
import { admitRunSession, promoteRun, promotionOf } from './runActions'
import type { RunChoice } from '../../utils/code/runForm'
import type { CodeRun } from '../../utils/code/runs'

let replies: object[] = []
vi.stubGlobal('localStorage', { setItem() {} })
vi.mock('../useBridge', () => ({
  requestBridge: async () => {
    const reply = replies.shift()
    if (reply instanceof Error) throw reply
    return reply
  },
}))

test('Claude Code gets a session for its steps if there can be one, and the others need theirs', async () => {
  const session = { ID: 's' }
  const admit = (choice: Partial<RunChoice>, reply: object, providerId?: string) => {
    replies = [reply]
    const all = { place: 'computer', cli: 'claude', modelId: '', effort: '', permission: 'auto', ...choice } as const
    return admitRunSession(all, providerId)
  }
  expect(await admit({}, session, 'claude-desktop')).toBe(session)
  expect(await admit({}, session)).toBeUndefined()
  expect(await admit({ permission: 'read' }, session, 'claude-desktop')).toBeUndefined()
  expect(await admit({ place: 'sandbox' }, session, 'claude-desktop')).toBeUndefined()
  expect(await admit({}, new Error('refused'), 'claude-desktop')).toBeUndefined()
  await expect(admit({ cli: 'codex' }, new Error('refused'), 'codex-desktop')).rejects.toThrow('refused')
})

test('a push counts until the run has changed again', async () => {
  replies = [
    { pushed: true, branch: 'b', prURL: 'https://git.example/pr/1' },
    { pushed: true, branch: 'b' },
  ]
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
