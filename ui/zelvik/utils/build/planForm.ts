// The plan of a build, from the first request to the approved criteria, and the requests that carry it out.

import type { Admission, Provider } from '../chat/protocol'
import { isReady } from '../chat/choices'
import { toToolMembers, type RunChoice } from '../code/runForm'
import type { CodeRun } from '../code/runs'

export interface Criterion {
  ID: string
  Text: string
}

export interface InterviewTurn {
  question: string
  options: string[]
  /** Undefined for a question that is open. */
  answer?: string
}

export interface DraftPlan {
  spec: string
  criteria: Criterion[]
  buildCommand: string
  testCommand: string
  /** A page that shows what the change will look like, or why there is none. */
  preview: string
  previewFailure: string
}

export interface Plan {
  project: string
  /** Empty for the branch that is checked out. */
  baseBranch: string
  task: string
  /** The provider and the model that ask and judge. */
  planner: { providerId: string; modelId: string }
  wantsPreview: boolean
  /** The bridge's id of the interview. */
  draftId: string
  /** The first one holds the task. */
  turns: InterviewTurn[]
  /** An answer that is being written. */
  reply: string
  draft?: DraftPlan
}

export const newPlan = (): Plan => ({
  project: '',
  baseBranch: '',
  task: '',
  planner: { providerId: '', modelId: '' },
  wantsPreview: false,
  draftId: '',
  turns: [],
  reply: '',
})

/** The providers that the bridge takes as planners, and its names for them. OpenCode would need a key of its own. */
const planners: Record<string, string> = {
  'claude-desktop': 'claude',
  'codex-desktop': 'codex',
  'cloud-desktop': 'cloud',
  'local-desktop': 'local',
}

export const readyPlanners = (providers: Provider[]) =>
  providers.filter((provider) => provider.id in planners && isReady(provider))

/** Keeps what is ready of a choice and uses defaults for the rest. */
export function resolvePlanner(ready: Provider[], wanted: Plan['planner']) {
  const provider = ready.find(({ id }) => id === wanted.providerId) ?? ready[0]
  if (!provider) return undefined
  const models = provider.models ?? []
  const model = models.find(({ id }) => id === wanted.modelId) ?? models[0]
  return { provider, providerId: provider.id, modelId: model?.id ?? '' }
}

const plannerMembers = ({ planner }: Plan) => ({
  Planner: planners[planner.providerId],
  PlannerModel: planner.modelId,
})

/** The body of POST /code-agent/interview. The bridge keeps nothing of the conversation. */
export const toInterviewRequest = (plan: Plan) => ({
  DraftID: plan.draftId,
  Workspace: plan.project,
  ...plannerMembers(plan),
  Answers: plan.turns.map(({ question, answer }) => ({ Q: question, A: answer })),
})

/** Asks the same route for a preview only. So the plan is there first, and stopping the preview doesn't cost it. */
export const toPreviewRequest = (plan: Plan, { spec, criteria }: DraftPlan) => ({
  Workspace: plan.project,
  ...plannerMembers(plan),
  Plan: { Spec: spec, Criteria: filledCriteria(criteria) },
})

/** Whether the planner has asked something, or has made a plan that nobody has approved yet. */
export const planWaits = ({ draft, turns }: Plan) => Boolean(draft) || turns.some(({ answer }) => answer === undefined)

/** Criteria without text don't count. */
export const filledCriteria = (criteria: Criterion[]) => criteria.filter(({ Text }) => Text.trim())

/** The new criterion has an id that none of the others has. */
export function addCriterion(criteria: Criterion[]) {
  const numbers = criteria.map(({ ID }) => Number(ID.slice(1)) || 0)
  criteria.push({ ID: `c${Math.max(0, ...numbers) + 1}`, Text: '' })
}

/** How long a build may go on. */
export interface Limits {
  iterations: number
  minutes: number
  /** How often the findings of a review are fixed. */
  fixes: number
}

export const defaultLimits: Limits = { iterations: 5, minutes: 30, fixes: 2 }

/** Always sent whole: a limit that is missing counts as 0. */
const toCaps = ({ iterations, minutes, fixes }: Limits) => ({
  MaxIterations: iterations,
  MaxWallClockSecs: minutes * 60,
  MaxReviewRemediations: fixes,
})

/** The body of POST /code-agent/build. */
export const toBuildRequest = (
  plan: Plan,
  draft: DraftPlan,
  choice: RunChoice,
  limits: Limits,
  session?: Admission,
) => ({
  Workspace: plan.project,
  BaseBranch: plan.baseBranch,
  Task: plan.task.trim(),
  Spec: draft.spec.trim(),
  Criteria: filledCriteria(draft.criteria),
  BuildCmd: draft.buildCommand.trim(),
  TestCmd: draft.testCommand.trim(),
  ...plannerMembers(plan),
  ...toToolMembers(choice, session),
  Caps: toCaps(limits),
})

/** The body of POST /code-agent/resume. */
export const toResumeRequest = (run: CodeRun, note: string, limits: Limits) => ({
  RunID: run.id,
  ContinuationContext: note.trim(),
  Runtime: { Caps: toCaps(limits) },
})
