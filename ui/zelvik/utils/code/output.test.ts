import { expect, test } from 'vitest'
import { emptyTurn, MAX_OUTPUT, setText, textOf, textOfFrame } from './output'

test('of a long output the newest whole lines are kept', () => {
  const turn = emptyTurn('x')
  setText(turn, 'a line\n'.repeat(MAX_OUTPUT) + 'the end')
  expect(textOf(turn).length).toBeLessThan(MAX_OUTPUT)
  expect(textOf(turn)).toMatch(/^a line\n[^]*\nthe end$/)
  setText(turn, ' \n')
  expect(turn.parts).toEqual([])
})

test('only content frames have text', () => {
  const data = '{"choices":[{"delta":{"content":"Hi"}}]}'
  expect([{ data }, { event: 'runtime', data }, { data: '[DONE]' }].map(textOfFrame)).toEqual(['Hi', '', ''])
})
