// The plan that is being made, and the interview that leads to it. Both go on while other pages are shown.

import { reactive, watch } from 'vue'
import { notifyUser } from '../notifyUser'
import { requestBridge } from '../useBridge'
import { drafts, reportDraftFailure } from '../useDraft'
import { useTask } from '../useTask'
import {
  newPlan,
  toInterviewRequest,
  toPreviewRequest,
  type Criterion,
  type DraftPlan,
  type Plan,
} from '../../utils/build/planForm'

interface PreviewReply {
  DesignPreviewHTML: string
  DesignPreviewReason: string
}

interface InterviewReply {
  DraftID: string
  Question: string
  Options: string[] | null
  Done: boolean
  DraftSpec: string
  Criteria: Criterion[]
  SuggestedTestCmd: string
  SuggestedBuildCmd: string
}

const PLAN_KEY = 'plan' // earlier versions kept it under this name in localStorage
const PREVIEW_KEY = 'plan-preview' // has a key of its own, as it is long and the plan changes with each typed letter

export const plan = reactive<Plan>(newPlan())

let loading: Promise<void> | undefined

/** Reads the plan and goes on with it. Later calls only wait for the first. */
export const loadPlan = () => (loading ??= load())

async function load() {
  const kept = await reportDraftFailure(readPlan())
  if (!kept) return // storing another plan would replace it
  Object.assign(plan, kept)
  const keep = (values: Record<string, string | undefined>) => void reportDraftFailure(drafts.write(values))
  watch(plan, ({ draft, ...rest }) =>
    keep({ [PLAN_KEY]: JSON.stringify({ ...rest, draft: draft && { ...draft, preview: '' } }) }),
  )
  watch(
    () => plan.draft?.preview,
    (preview) => keep({ [PREVIEW_KEY]: preview || undefined }),
  )
  continueInterview()
}

async function readPlan(): Promise<Partial<Plan>> {
  const [stored, preview = ''] = await Promise.all([drafts.get(PLAN_KEY), drafts.get(PREVIEW_KEY)])
  const earlier = localStorage.getItem(PLAN_KEY)
  if (earlier !== null) {
    const moved = stored === undefined ? drafts.write({ [PLAN_KEY]: earlier }) : Promise.resolve()
    void moved.then(
      () => localStorage.removeItem(PLAN_KEY),
      () => {}, // it stays there
    )
  }
  const plan: Partial<Plan> = JSON.parse(stored ?? earlier ?? '{}')
  if (plan.draft) plan.draft.preview ||= preview
  return plan
}

let request = new AbortController()

async function post<T>(body: object): Promise<T | undefined> {
  const { signal } = (request = new AbortController())
  try {
    const reply = await requestBridge<T>('/code-agent/interview', { method: 'POST', body, signal, retry: true })
    return signal.aborted ? undefined : reply
  } catch (reason) {
    if (!signal.aborted) throw reason
  }
}

/** Sends the conversation and adds the next question or the draft. */
export const interview = useTask(async () => {
  const reply = await post<InterviewReply>(toInterviewRequest(plan))
  if (!reply) return
  plan.draftId = reply.DraftID
  if (!reply.Done) {
    plan.turns.push({ question: reply.Question, options: reply.Options ?? [] })
    return void notifyUser('The planner has a question', reply.Question)
  }
  plan.draft = {
    spec: reply.DraftSpec,
    criteria: reply.Criteria,
    buildCommand: reply.SuggestedBuildCmd,
    testCommand: reply.SuggestedTestCmd,
    preview: '',
    previewFailure: '',
  }
  if (plan.wantsPreview) void drawPreview.run(plan.draft)
  void notifyUser('The plan is ready', plan.task)
})

export const drawPreview = useTask(async (draft: DraftPlan) => {
  const reply = await post<PreviewReply>(toPreviewRequest(plan, draft))
  draft.preview = reply?.DesignPreviewHTML ?? ''
  draft.previewFailure = reply?.DesignPreviewReason ?? 'it was stopped.'
})

export const stopPreview = () => request.abort()

/** Continues what got no reply before a reload. */
function continueInterview() {
  const { draft } = plan
  if (!draft && plan.turns.at(-1)?.answer !== undefined) void interview.run()
  if (draft && plan.wantsPreview && !draft.preview && !draft.previewFailure) void drawPreview.run(draft)
}

export function startInterview() {
  plan.turns = [{ question: 'What should be done?', options: [], answer: plan.task.trim() }]
  void interview.run()
}

export function answerQuestion(answer: string) {
  plan.turns.at(-1)!.answer = answer.trim()
  plan.reply = ''
  void interview.run()
}

/** Stops the request and lets the user change the last answer, or the task. */
export function takeBackAnswer() {
  request.abort()
  interview.error = undefined
  if (plan.turns.length === 1) return void (plan.turns = [])
  const turn = plan.turns.at(-1)!
  plan.reply = turn.answer ?? ''
  turn.answer = undefined
}

/** Back to the task, which is kept. */
export function restartPlan() {
  request.abort()
  interview.error = undefined
  Object.assign(plan, { turns: [], reply: '', draftId: '', draft: undefined })
}

/** After the build has started. */
export const clearPlan = () => {
  restartPlan()
  plan.task = ''
}
