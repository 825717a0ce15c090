// What a coding tool is told of the runs that its run continues.

import { buildInstructions } from '../chat/instructions'

const MAX_TASK = 1_500
const MAX_ANSWER = 2_000

/** The runs' tasks and answers, the oldest first. Of a long answer only the end is used, where a tool sums up. */
export function contextOf(runs: { task: string; answer: string }[]): string {
  const messages = runs.flatMap(({ task, answer }) => [
    { role: 'user' as const, content: withoutHalfCharacters(task.slice(0, MAX_TASK)) },
    { role: 'assistant' as const, content: withoutHalfCharacters(answer.trim().slice(-MAX_ANSWER)) },
  ])
  return `${buildInstructions(messages, [])}\n\nThe changes are on the branch that is checked out. The task now:`
}

const withoutHalfCharacters = (text: string) => text.replace(/^[\udc00-\udfff]|[\ud800-\udbff]$/g, '')
