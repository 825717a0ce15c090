import { beforeEach, expect, test, vi } from 'vitest'
import { answerQuestion, continueInterview, interview, plan, startInterview, takeBackAnswer } from './plan'

const stored = vi.hoisted(() => new Map<string, string>())
vi.stubGlobal('localStorage', {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => stored.set(key, value),
})

// The interviews that were asked for, with what the bridge answers to them.
const requests: { answers: string[]; reply(body: object): void; fail(): void }[] = []
vi.mock('../useBridge', () => ({
  requestBridge: (_: string, { body, signal }: { body: { Answers: { A: string }[] }; signal: AbortSignal }) =>
    new Promise((resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason))
      const answers = body.Answers.map(({ A }) => A)
      requests.push({ answers, reply: resolve, fail: () => reject(new Error('no ready lifecycle runtime')) })
    }),
}))

const idle = () => vi.waitFor(() => expect(interview.busy).toBe(false), 10_000)
const ask = async (Question: string) => {
  requests.at(-1)!.reply({ DraftID: 'draft-1', Done: false, Question, Options: ['Blue', 'Red'] })
  await idle()
}

beforeEach(() => {
  requests.length = 0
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
  plan.draft = undefined
})

test('an answer can be taken back while the planner thinks, and is sent again after an error or a reload', async () => {
  await ask('Which colour?')
  answerQuestion('Blue')
  takeBackAnswer()
  await idle()
  expect(interview.error).toBeUndefined()
  expect(plan.reply).toBe('Blue')
  expect(plan.turns.at(-1)).toMatchObject({ question: 'Which colour?', answer: undefined })
  continueInterview()
  expect(requests).toHaveLength(2) // the question is open

  answerQuestion('Red')
  requests.at(-1)!.fail()
  await idle()
  expect(interview.error).toBeDefined()
  vi.resetModules()
  const reloaded = await import('./plan')
  reloaded.continueInterview()
  expect(requests.at(-1)!.answers).toEqual(['Paint it', 'Red'])
  expect(requests).toHaveLength(4)
})
