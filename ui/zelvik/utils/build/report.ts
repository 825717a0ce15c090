// The report of a build: what was checked, by whom, and with which result.

import { toolNames } from '../codingTools'

export interface CriterionResult {
  id: string
  text: string
  /** "met" or "unmet" */
  status: string
  reason: string
}

export interface CommandResult {
  cmd: string
  ok: boolean
  /** Its last lines. */
  output?: string
}

export interface BuildReport {
  /** Of the last iteration that was judged; null if there was none. */
  criteria: CriterionResult[] | null
  /** Also true without a command. */
  buildPassed: boolean
  testsPassed: boolean
  iterations: number
  stopped: boolean
  /** "time_limit", "cancelled", or "interrupted" when Zelvik had ended */
  stopReason?: string
  buildResult?: CommandResult
  testResult?: CommandResult
  /** Why the build ended early. */
  agentError?: string
  /** Where it ended early, and goes on when it is resumed. Missing if the coding tool works first. */
  resumeAt?: 'judge' | 'review' | 'checks'
  /** The build ended before its latest changes were checked, so these results are older. */
  outdated?: boolean
  /** "pass" or "must-fix"; empty if there was no review. */
  gateVerdict?: string
  /** No other provider was ready, so the coding tool has reviewed its own work. */
  gateDegraded?: boolean
  gateReviewer?: string
  gateFindings?: { severity: string; message: string }[]
  checkOutcomes?: { skillId: number; passed: boolean; reason?: string }[]
}

interface Verdict {
  tone: 'good' | 'bad' | 'off'
  text: string
}

const stops: Record<string, string> = { time_limit: 'Out of time', interrupted: 'Interrupted' }

const openSteps = { judge: 'Not judged', review: 'Not reviewed', checks: 'Not checked' }

/** The first thing that keeps the changes from being finished. A build can end normally without having succeeded. */
export function verdictOf(report: BuildReport): Verdict {
  const bad = (text: string): Verdict => ({ tone: 'bad', text })
  const criteria = report.criteria ?? []
  const unmet = criteria.filter(({ status }) => status !== 'met').length

  if (report.stopped) return { tone: 'off', text: stops[report.stopReason ?? ''] ?? 'Stopped' }
  if (report.agentError) return bad(report.resumeAt ? openSteps[report.resumeAt] : 'Failed')
  if (!report.buildPassed) return bad('Build fails')
  if (!report.testsPassed) return bad('Tests fail')
  if (!criteria.length) return bad('Not judged')
  if (unmet) return bad(`${unmet} of ${criteria.length} criteria unmet`)
  if (!report.gateVerdict) return bad('Not reviewed')
  if (report.gateVerdict !== 'pass') return bad('Review asks for changes')
  if (report.checkOutcomes?.some(({ passed }) => !passed)) return bad('A check failed')
  return { tone: 'good', text: 'Passed' }
}

const reviewers: Record<string, string> = {
  ...toolNames,
  anthropic: 'Claude Code',
  openai: 'Codex',
  cloud: 'the hosted model',
  local: 'the on-device model',
}

interface Review {
  verdict: string
  /** Empty if no reviewer could be found. */
  reviewer?: string
  degraded?: boolean
}

export function reviewText({ verdict, reviewer, degraded }: Review): string {
  const review = reviewer ? `Review by ${reviewers[reviewer] ?? reviewer}` : 'Review'
  const result = verdict === 'pass' ? 'passed' : 'asks for changes'
  return `${review} ${result}${degraded ? '. No other reviewer was ready than the tool that wrote the changes' : ''}`
}
