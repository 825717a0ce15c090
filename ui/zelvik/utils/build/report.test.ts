import { expect, test } from 'vitest'
import { reviewText, verdictOf, type BuildReport } from './report'

const passed: BuildReport = {
  criteria: [{ id: 'c1', text: 'It is blue', status: 'met', reason: '' }],
  buildPassed: true,
  testsPassed: true,
  iterations: 1,
  stopped: false,
  gateVerdict: 'pass',
}
const unmet = { id: 'c2', text: 'It is round', status: 'unmet', reason: 'judge unavailable: model error' }

test.each<[Partial<BuildReport>, string]>([
  [{}, 'Passed'],
  [{ criteria: [...passed.criteria!, unmet] }, '1 of 2 criteria unmet'],
  [{ criteria: null }, 'Not judged'],
  [{ testsPassed: false }, 'Tests fail'],
  [{ gateVerdict: 'must-fix' }, 'Review asks for changes'],
  [{ gateVerdict: undefined }, 'Not reviewed'],
  [{ checkOutcomes: [{ skillId: 3, passed: false }] }, 'A check failed'],
  [{ agentError: 'claude: exit status 1' }, 'Failed'],
  [{ agentError: 'Codex could not review the changes: HTTP 429', resumeAt: 'review' }, 'Not reviewed'],
  [{ stopped: true, stopReason: 'time_limit' }, 'Out of time'],
  [{ stopped: true, stopReason: 'interrupted' }, 'Interrupted'],
])('a build with %o: %s', (change, text) => {
  const verdict = verdictOf({ ...passed, ...change })
  expect(verdict.text).toBe(text)
  expect(verdict.tone === 'good').toBe(!Object.keys(change).length)
})

test.each([
  ['anthropic', 'Review by Claude Code passed'],
  ['openai', 'Review by Codex passed'],
  ['opencode', 'Review by OpenCode passed'],
  ['local', 'Review by the on-device model passed'],
])('the provider %s is named as people know it', (reviewer, text) => {
  expect(reviewText({ verdict: 'pass', reviewer })).toBe(text)
})
