import { expect, test } from 'vitest'
import { addCriterion, newPlan, readyPlanners, resolvePlanner, toBuildRequest, toResumeRequest } from './planForm'
import type { Provider } from '../chat/protocol'
import type { CodeRun } from '../code/runs'

const provider = (id: string, state = 'ready', models = ['a', 'b']): Provider => ({
  ...{ id, label: id, capabilities: {}, health: { state } },
  models: models.map((model) => ({ id: model, label: model })),
})

test('only planners that are ready can be chosen', () => {
  const ids = ['opencode-desktop', 'cursor-desktop', 'codex-desktop', 'local-desktop']
  const ready = readyPlanners([provider('claude-desktop', 'authentication-required'), ...ids.map((id) => provider(id))])
  expect(ready.map(({ id }) => id)).toEqual(['codex-desktop', 'local-desktop'])
  const choose = (providerId: string, modelId: string) => {
    const choice = resolvePlanner(ready, { providerId, modelId })!
    return [choice.providerId, choice.modelId]
  }
  expect(choose('local-desktop', 'b')).toEqual(['local-desktop', 'b'])
  expect(choose('claude-desktop', 'b')).toEqual(['codex-desktop', 'b'])
  expect(choose('codex-desktop', 'gone')).toEqual(['codex-desktop', 'a'])
  expect(resolvePlanner([], { providerId: 'codex-desktop', modelId: 'a' })).toBeUndefined()
})

test('the build gets the edited plan, the planner and all limits', () => {
  const planner = { providerId: 'codex-desktop', modelId: 'b' }
  const plan = { ...newPlan(), project: '/garden', task: 'More colour ', planner }
  const criteria = [
    { ID: 'c1', Text: 'It is blue' },
    { ID: 'c3', Text: ' ' },
  ]
  addCriterion(criteria)
  criteria[2]!.Text = 'It is round'
  const draft = {
    spec: ' Paint it\n',
    criteria,
    buildCommand: '',
    testCommand: ' make test',
    preview: '',
    previewFailure: '',
  }
  const choice = { place: 'computer', cli: 'claude', modelId: 'opus', effort: 'high', permission: 'auto' } as const
  const limits = { iterations: 3, minutes: 10, fixes: 0 }
  const Caps = { MaxIterations: 3, MaxWallClockSecs: 600, MaxReviewRemediations: 0 }
  expect(toBuildRequest(plan, draft, choice, limits)).toMatchObject({
    Task: 'More colour',
    Spec: 'Paint it',
    Criteria: [
      { ID: 'c1', Text: 'It is blue' },
      { ID: 'c4', Text: 'It is round' },
    ],
    TestCmd: 'make test',
    Planner: 'codex',
    PlannerModel: 'b',
    Caps,
  })
  const run = { id: 'run-1' } as CodeRun
  expect(toResumeRequest(run, ' Use paint ', limits)).toEqual({
    RunID: 'run-1',
    ContinuationContext: 'Use paint',
    Runtime: { Caps },
  })
})
