import { beforeEach, expect, test, vi } from 'vitest'
import {
  answerQuestion,
  drawPreview,
  interview,
  loadPlan,
  plan,
  restartPlan,
  startInterview,
  stopPreview,
  takeBackAnswer,
} from './plan'
import type { FakeEngine } from '../../utils/testing/fakeDatabase'

const engine = vi.hoisted(() => ({ texts: new Map<string, string>(), broken: '' as FakeEngine['broken'] }))
vi.mock('../../utils/database', async () => (await import('../../utils/testing/fakeDatabase')).fakeDatabase(engine))
const items = new Map<string, string>()
vi.stubGlobal('localStorage', {
  getItem: (key: string) => items.get(key) ?? null,
  removeItem: (key: string) => items.delete(key),
})
const notified = vi.hoisted(() => [] as string[])
vi.mock('../notifyUser', () => ({ notifyUser: async (...texts: string[]) => notified.push(texts.join(': ')) }))

// The interviews that were asked for, with what the bridge answers to them.
const requests: { answers: string[]; reply(body: object): void; fail(): void }[] = []
vi.mock('../useBridge', () => ({
  requestBridge: (_: string, { body, signal }: { body: { Answers?: { A: string }[] }; signal: AbortSignal }) =>
    new Promise((resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason))
      const answers = (body.Answers ?? []).map(({ A }) => A)
      requests.push({ answers, reply: resolve, fail: () => reject(new Error('no ready lifecycle runtime')) })
    }),
}))

const idle = () => vi.waitFor(() => expect(interview.busy).toBe(false), 10_000)
const ask = async (Question: string) => {
  requests.at(-1)!.reply({ DraftID: 'draft-1', Done: false, Question, Options: ['Blue', 'Red'] })
  await idle()
}

beforeEach(async () => {
  await loadPlan()
  requests.length = 0
  notified.length = 0
  restartPlan()
  plan.wantsPreview = false
  plan.task = 'Paint it'
  startInterview()
})

test('the whole conversation is sent until there is a draft', async () => {
  await ask('Which colour?')
  expect(plan.turns.at(-1)).toMatchObject({ question: 'Which colour?', options: ['Blue', 'Red'] })
  answerQuestion('Blue')
  expect(requests.at(-1)!.answers).toEqual(['Paint it', 'Blue'])
  requests.at(-1)!.reply({ DraftID: 'draft-1', Done: true, DraftSpec: 'Paint it blue', Criteria: [] })
  await idle()
  expect(plan.draft?.spec).toBe('Paint it blue')
  expect(notified).toEqual(['The planner has a question: Which colour?', 'The plan is ready: Paint it'])
})

test('an answer can be taken back while the planner thinks, and is sent again after an error or a reload', async () => {
  await ask('Which colour?')
  answerQuestion('Blue')
  takeBackAnswer()
  await idle()
  expect(interview.error).toBeUndefined()
  expect(plan.reply).toBe('Blue')
  expect(plan.turns.at(-1)).toMatchObject({ question: 'Which colour?', answer: undefined })
  vi.resetModules()
  await (await import('./plan')).loadPlan()
  expect(requests).toHaveLength(2) // the question is open

  answerQuestion('Red')
  requests.at(-1)!.fail()
  await idle()
  expect(interview.error).toBeDefined()
  vi.resetModules()
  await (await import('./plan')).loadPlan()
  expect(requests.at(-1)!.answers).toEqual(['Paint it', 'Red'])
  expect(requests).toHaveLength(4)
})

test('the plan is there before its preview, and stays if that is stopped or Zelvik is killed', async () => {
  plan.wantsPreview = true
  requests.at(-1)!.reply({ DraftID: 'draft-1', Done: true, DraftSpec: 'Paint it blue', Criteria: [] })
  await idle()
  expect(drawPreview.busy).toBe(true)
  vi.resetModules()
  const restarted = await import('./plan')
  await restarted.loadPlan()
  expect(restarted.plan.draft?.spec).toBe('Paint it blue')
  requests.at(-1)!.reply({ DesignPreviewHTML: '<p>Blue</p>', DesignPreviewReason: '' })
  await vi.waitFor(() => expect(restarted.plan.draft?.preview).toBe('<p>Blue</p>'))
  await vi.waitFor(() => expect(engine.texts.get('plan-preview')).toBe('<p>Blue</p>'))

  stopPreview()
  await vi.waitFor(() => expect(drawPreview.busy).toBe(false))
  expect(plan.draft).toMatchObject({ spec: 'Paint it blue', preview: '', previewFailure: 'it was stopped.' })
})

test('a plan that an earlier version has kept in localStorage is taken over', async () => {
  engine.texts.clear()
  items.set('plan', JSON.stringify({ task: 'Mend the clock', turns: [], draft: { spec: 'Mend it', preview: '<p>' } }))
  vi.resetModules()
  const updated = await import('./plan')
  await updated.loadPlan()
  expect(updated.plan).toMatchObject({ task: 'Mend the clock', draft: { spec: 'Mend it', preview: '<p>' } })
  await vi.waitFor(() => expect(items.size).toBe(0))
  expect(engine.texts.get('plan')).toContain('Mend the clock')
})
