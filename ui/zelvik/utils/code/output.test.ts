import { expect, test } from 'vitest'
import { answeredAfter, cutOutput, MAX_OUTPUT, partsOf, textOfFrame } from './output'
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

test('only content frames have text', () => {
  const data = '{"choices":[{"delta":{"content":"Hi"}}]}'
  expect([{ data }, { event: 'runtime', data }, { data: '[DONE]' }].map(textOfFrame)).toEqual(['Hi', '', ''])
})
