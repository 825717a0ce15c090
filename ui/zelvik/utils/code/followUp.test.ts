import { expect, test } from 'vitest'
import { contextOf } from './followUp'

test('a follow-up knows the tasks and the answers before it', () => {
  const runs = [
    { task: 'Add a greeting', answer: 'It says hello.\n' },
    { task: 'Make it polite', answer: `${'log line\n'.repeat(5_000)}It says hello, please.` },
  ]
  const context = contextOf(runs)
  expect(context).toMatch(
    /^The conversation so far:\n\nUser: Add a greeting\n\nAssistant: It says hello\.\n\nUser: Make it polite\n/,
  )
  expect(context).toMatch(/It says hello, please\.\n\nThe changes are .+ The task now:$/)

  const long = { task: '文'.repeat(9_000), answer: '😀'.repeat(9_000) }
  expect(contextOf([...runs, long])).toMatch(/User: 文+\n\nAssistant: (😀)+\n\nThe changes/u)
})
