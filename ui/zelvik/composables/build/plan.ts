// The plan that is being made, and the interview that leads to it. Both go on while other pages are shown.

import { reactive, watch } from 'vue'
import { requestBridge } from '../useBridge'
import { useTask } from '../useTask'
import { newPlan, toInterviewRequest, type Criterion, type Plan } from '../../utils/build/planForm'
import { readStored, writeStored } from '../../utils/storage'

interface InterviewReply {
  DraftID: string
  Question: string
  Options: string[] | null
  Done: boolean
  DraftSpec: string
  Criteria: Criterion[]
  SuggestedTestCmd: string
  SuggestedBuildCmd: string
  DesignPreviewHTML: string
  DesignPreviewReason: string
}

const STORAGE_KEY = 'plan'

export const plan = reactive<Plan>({ ...newPlan(), ...readStored<Partial<Plan>>(STORAGE_KEY, {}) })
watch(plan, (value) => writeStored(STORAGE_KEY, value))

let request = new AbortController()

/** Sends the conversation and adds the next question or the draft. */
export const interview = useTask(async () => {
  const { signal } = (request = new AbortController())
  const body = toInterviewRequest(plan)
  let reply: InterviewReply
  try {
    reply = await requestBridge('/code-agent/interview', { method: 'POST', body, signal, retry: true })
  } catch (reason) {
    if (signal.aborted) return
    throw reason
  }
  if (signal.aborted) return
  plan.draftId = reply.DraftID
  if (!reply.Done) return void plan.turns.push({ question: reply.Question, options: reply.Options ?? [] })
  plan.draft = {
    spec: reply.DraftSpec,
    criteria: reply.Criteria,
    buildCommand: reply.SuggestedBuildCmd,
    testCommand: reply.SuggestedTestCmd,
    preview: reply.DesignPreviewHTML,
    previewFailure: reply.DesignPreviewReason,
  }
})

/** Continues an interview whose last answer got no reply, such as after a reload. */
export function continueInterview() {
  if (!plan.draft && plan.turns.at(-1)?.answer !== undefined && !interview.error) void interview.run()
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
