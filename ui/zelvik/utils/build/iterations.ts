// The steps of a build, told by the frames that it sends while it works.

interface Steps {
  /** A command for building or testing, or for installing dependencies. */
  test: { cmd: string; ok: boolean; output: string }
  criterion: { id: string; status: string; reason: string }
  warning: { message: string }
  /** The findings are lines of text. */
  gate: { verdict: string; degraded: boolean; reviewer: string; findings: string }
  remediation: { attempt: number; max: number }
  check: { skillId: number; passed: boolean; reason: string }
}

export type Step = { [Type in keyof Steps]: { type: Type } & Steps[Type] }[keyof Steps]

export type BuildFrame =
  | Step
  | { type: 'planner'; requested: string; effective: string; reason: string }
  | { type: 'iteration'; n: number; max: number }
  /** Added by the page when a stream is opened: frames before it may be missing. */
  | { type: 'attached' }

export interface Iteration {
  /** Undefined if the page didn't see how it began. */
  n?: number
  max?: number
  steps: Step[]
}

/** Their order within an iteration. */
const ranks: Record<Step['type'], number> = { test: 0, criterion: 1, warning: 2, gate: 2, remediation: 3, check: 3 }

const isStep = (frame: BuildFrame): frame is Step => frame.type in ranks

/** Whether a frame is one to keep. The stream has others, such as the text that the tool prints. */
export const isBuildFrame = (value: { type?: string }): value is BuildFrame =>
  value.type === 'iteration' || value.type === 'planner' || (value.type !== undefined && value.type in ranks)

/** Whether the step can't have followed those of this iteration. */
function startsAnother({ steps }: Iteration, step: Step): boolean {
  const last = steps.at(-1)
  if (!last) return false
  if (ranks[step.type] < ranks[last.type]) return true
  return step.type === 'test' && steps.some((each) => each.type === 'test' && each.cmd === step.cmd)
}

/** Oldest first. A resumed build begins again with the first iteration. */
export function iterationsOf(frames: BuildFrame[]): Iteration[] {
  const iterations: Iteration[] = []
  let hasGap = true
  for (const frame of frames) {
    if (frame.type === 'attached') hasGap = true
    if (frame.type === 'iteration') iterations.push({ n: frame.n, max: frame.max, steps: [] })
    if (!isStep(frame)) continue
    const current = iterations.at(-1)
    if (!current || (hasGap && startsAnother(current, frame))) iterations.push({ steps: [] })
    iterations.at(-1)!.steps.push(frame)
    hasGap = false
  }
  return iterations
}

/** What was found in one iteration, in a few words. */
export function summaryOf({ steps }: Iteration): { tone: 'good' | 'bad' | 'busy'; text: string } {
  const failed = steps.filter((step) => step.type === 'test' && !step.ok).length
  const criteria = steps.filter((step) => step.type === 'criterion')
  const met = criteria.filter(({ status }) => status === 'met').length
  const review = steps.findLast((step) => step.type === 'gate')
  const text = [
    failed && `${failed} failed ${failed === 1 ? 'command' : 'commands'}`,
    criteria.length && `${met} of ${criteria.length} criteria met`,
    review && (review.verdict === 'pass' ? 'review passed' : 'review asks for changes'),
  ]
  const isBad = failed || met < criteria.length || review?.verdict === 'must-fix'
  return { tone: isBad ? 'bad' : review ? 'good' : 'busy', text: text.filter(Boolean).join(', ') }
}
