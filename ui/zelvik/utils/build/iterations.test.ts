import { expect, test } from 'vitest'
import { iterationsOf, summaryOf, type BuildFrame, type Step } from './iterations'

const command = (cmd: string, ok = true): Step => ({ type: 'test', cmd, ok, output: '' })
const criterion = (id: string, status: string): Step => ({ type: 'criterion', id, status, reason: '' })
const review = (verdict: string): Step => ({ type: 'gate', verdict, degraded: false, reviewer: 'codex', findings: '' })
const iteration = (n: number): BuildFrame => ({ type: 'iteration', n, max: 3 })
const attached: BuildFrame = { type: 'attached' }

const shape = (frames: BuildFrame[]) => iterationsOf(frames).map(({ n, steps }) => [n, steps.length])

test('steps belong to their iteration, also when the page was away for a while', () => {
  const first = [attached, iteration(1), command('make'), command('make'), criterion('c1', 'unmet')]
  expect(shape([...first, iteration(2), command('make', false)])).toEqual([
    [1, 3],
    [2, 1],
  ])
  expect(shape([...first, attached, criterion('c2', 'met'), iteration(1)])).toEqual([
    [1, 4],
    [1, 0],
  ])
  // The beginning of the second iteration is missing.
  expect(shape([...first, attached, command('make test'), criterion('c1', 'met')])).toEqual([
    [1, 3],
    [undefined, 2],
  ])
  expect(shape([attached, iteration(1), command('make'), attached, command('make')])).toEqual([
    [1, 1],
    [undefined, 1],
  ])
  expect(shape([attached, criterion('c1', 'met')])).toEqual([[undefined, 1]])
})

test('an iteration is good once everything has passed', () => {
  const summary = (...steps: Step[]) => Object.values(summaryOf({ steps })).join(': ')
  const met = [command('make'), criterion('c1', 'met')]
  expect(summary()).toBe('busy: ')
  expect(summary(...met, criterion('c2', 'unmet'))).toBe('bad: 1 of 2 criteria met')
  expect(summary(command('make', false), criterion('c1', 'met'))).toBe('bad: 1 failed command, 1 of 1 criteria met')
  expect(summary(...met, review('must-fix'))).toBe('bad: 1 of 1 criteria met, review asks for changes')
  expect(summary(...met, review('pass'))).toBe('good: 1 of 1 criteria met, review passed')
})
