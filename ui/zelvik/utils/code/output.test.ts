import { expect, test } from 'vitest'
import { answeredAfter, cutOutput, emptyTurn, MAX_OUTPUT, partsOf, textOfFrame, withoutSummary } from './output'
import type { ApprovalPart } from '../chat/turns'

test('of a long output the newest whole lines are kept', () => {
  const text = cutOutput('a line\n'.repeat(MAX_OUTPUT) + 'the end')
  expect(text.length).toBeLessThan(MAX_OUTPUT)
  expect(text).toMatch(/^a line\n[^]*\nthe end$/)
  expect(partsOf(' \n', [])).toEqual([])
})

test('answered requests stay where they were asked', () => {
  const request = (action: string) => ({ type: 'approval', action }) as ApprovalPart
  const log = Array.from({ length: 100 }, (_, line) => `line ${line}\n`).join('')
  const texts = ['', 'Looking.\n', `Looking.\n${log}`, `Looking.\n${log}`]
  const answered = texts.map((text, index) => answeredAfter(text, request(`${index}`)))
  const shown = (text: string) =>
    partsOf(text, answered).map((part) => (part.type === 'text' ? part.text : (part as ApprovalPart).action))

  expect(shown(`Looking.\n${log}Done.`)).toEqual(['0', 'Looking.\n', '1', log, '2', '3', 'Done.'])
  expect(shown(`${log.slice(70)}Done.`)).toEqual(['0', '1', log.slice(70), '2', '3', 'Done.']) // its beginning was cut
})

test('the summary of the changes is not shown twice', () => {
  const summary = (changes: string) =>
    `\nProposed changes on branch work/1:\n${changes}\n\nReview the branch and open a pull request to promote it. The agent does not push or merge.\n`
  const shown = (text: string) => withoutSummary({ ...emptyTurn(''), parts: partsOf(text, []) }).parts
  expect(shown(`Done.\n${summary('a | 1 +\n b | 2 +\n 2 files changed')}`)).toEqual([
    { type: 'text', text: 'Done.\n\n' },
  ])
  expect(shown(summary('(no committed changes; working-tree edits remain on the branch)').trim())).toEqual([])
  expect(shown('Proposed changes on branch x:\nnone')).toHaveLength(1)
})

test('only content frames have text', () => {
  const data = '{"choices":[{"delta":{"content":"Hi"}}]}'
  expect([{ data }, { event: 'runtime', data }, { data: '[DONE]' }].map(textOfFrame)).toEqual(['Hi', '', ''])
})
