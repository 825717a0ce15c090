// The text that a run prints, in the form of the chat, whose components show it.

import type { ApprovalPart, Part, QuestionPart, Turn } from '../chat/turns'

export const MAX_OUTPUT = 300_000
const MAX_ANCHOR = 200

/** A request that the user has answered. */
export interface AnsweredRequest {
  /** Where it is in the text, and what comes right before it: the position changes when the text is cut. */
  position: number
  after: string
  request: ApprovalPart | QuestionPart
}

export const emptyTurn = (task: string): Turn => ({ id: '', input: task, state: 'running', parts: [] })

/** Of a text that has become too long, only the newer half is kept. */
export function cutOutput(text: string): string {
  if (text.length <= MAX_OUTPUT) return text
  const rest = text.slice(-MAX_OUTPUT / 2)
  return rest.slice(rest.indexOf('\n') + 1)
}

export const answeredAfter = (text: string, request: AnsweredRequest['request']): AnsweredRequest => ({
  position: text.length,
  after: text.slice(-MAX_ANCHOR),
  request,
})

/** The text, with the requests where they were answered. */
export function partsOf(text: string, answered: AnsweredRequest[]): Part[] {
  const parts: Part[] = []
  let begin = 0
  const addText = (end: number) => {
    if (text.slice(begin, end).trim()) parts.push({ type: 'text', text: text.slice(begin, end) })
    begin = end
  }
  for (const { position, after, request } of answered) {
    const isThere = position >= begin && text.startsWith(after, position - after.length)
    const found = isThere ? position - after.length : text.indexOf(after, Math.max(begin - after.length, 0))
    if (found >= 0) addText(found + after.length)
    parts.push(request)
  }
  addText(text.length)
  return parts
}

const summary =
  /(^|\n)Proposed changes on branch .+:\n.+\n(?: .+\n)*\nReview the branch and open a pull request to promote it\. The agent does not push or merge\.(?=\n|$)/

/** The bridge ends a run's text with a summary of its changes, which the page shows elsewhere. */
export function withoutSummary(turn: Turn): Turn {
  const parts = turn.parts.flatMap((part) => {
    if (part.type !== 'text' || !summary.test(part.text)) return part
    const text = part.text.replace(summary, '')
    return text.trim() ? { ...part, text } : []
  })
  return { ...turn, parts }
}

/** What a frame of /code-agent/attach adds to the text; empty for frames of other kinds. */
export function textOfFrame({ event, data }: { event?: string; data: string }): string {
  if (event || data === '[DONE]') return ''
  return JSON.parse(data).choices?.[0]?.delta?.content ?? ''
}
