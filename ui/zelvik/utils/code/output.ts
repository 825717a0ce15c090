// The text that a run prints, in the form of the chat, whose components show it.

import type { Turn } from '../chat/turns'

export const MAX_OUTPUT = 300_000

export const emptyTurn = (task: string): Turn => ({ id: '', input: task, state: 'running', parts: [] })

export function textOf({ parts: [part] }: Turn): string {
  return part?.type === 'text' ? part.text : ''
}

/** Of a text that has become too long, only the newer half is kept. */
export function setText(turn: Turn, text: string) {
  if (text.length > MAX_OUTPUT) {
    const rest = text.slice(-MAX_OUTPUT / 2)
    text = rest.slice(rest.indexOf('\n') + 1)
  }
  turn.parts = text.trim() ? [{ type: 'text', text }] : []
}

/** What a frame of /code-agent/attach adds to the text; empty for frames of other kinds. */
export function textOfFrame({ event, data }: { event?: string; data: string }): string {
  if (event || data === '[DONE]') return ''
  return JSON.parse(data).choices?.[0]?.delta?.content ?? ''
}
