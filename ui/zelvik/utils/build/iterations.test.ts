import { expect, test } from 'vitest'
import { iterationsOf, summaryOf, type BuildFrame, type Step } from './iterations'

const command = (cmd: string, ok = true): Step => ({ type: 'test', cmd, ok, output: '' })
const criterion = (id: string, status: string): Step => ({ type: 'criterion', id, status, reason: '' })
const review = (verdict: string): Step => ({ type: 'gate', verdict, degraded: false, reviewer: 'codex', findings: '' })
const iteration = (n: number): BuildFrame => ({ type: 'iteration', n, max: 3 })
const attached: BuildFrame = { type: 'attached' }

const shape = (frames: BuildFrame[]) => iterationsOf(frames).map(({ n, steps }) => [n, steps.length])

test('steps belong to their iteration, and those that later streams repeat count once', () => {
  const first = [attached, iteration(1), command('make'), command('make'), criterion('c1', 'unmet')]
  const both = [...first, iteration(2), command('make', false)]
  const expected = [
    [1, 3],
    [2, 1],
  ]
  expect(shape(both)).toEqual(expected)
  expect(shape([...first, ...both])).toEqual(expected)
  expect(shape([...first, attached, ...first.slice(0, 2), ...both])).toEqual(expected) // streams that soon broke off
  expect(shape([...first.toSpliced(2, 1), ...both])).toEqual(expected) // a stream that missed a frame
  expect(shape([...first, attached])).toEqual([[1, 3]])

  const resumed = [attached, iteration(1), command('make test')]
  expect(shape([...both, ...resumed, ...resumed])).toEqual([...expected, [1, 1]])
})

test('a reviewer who could not work has not asked for changes', () => {
  const warning: Step = { type: 'warning', message: 'HTTP 429' }
  expect(iterationsOf([iteration(1), command('make'), review('must-fix'), warning])[0]!.steps).toEqual([
    command('make'),
    warning,
  ])
})

test('an iteration is good once everything has passed', () => {
  const summary = (...steps: Step[]) => Object.values(summaryOf({ n: 1, max: 1, steps })).join(': ')
  const met = [command('make'), criterion('c1', 'met')]
  expect(summary()).toBe('busy: ')
  expect(summary(...met, criterion('c2', 'unmet'))).toBe('bad: 1 of 2 criteria met')
  expect(summary(command('make', false), criterion('c1', 'met'))).toBe('bad: 1 failed command, 1 of 1 criteria met')
  expect(summary(...met, review('must-fix'))).toBe('bad: 1 of 1 criteria met, review asks for changes')
  expect(summary(...met, { type: 'warning', message: 'HTTP 429' })).toBe('bad: 1 of 1 criteria met, ended early')
  expect(summary(...met, review('pass'))).toBe('good: 1 of 1 criteria met, review passed')
})
