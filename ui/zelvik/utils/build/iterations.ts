// The steps of a build, told by the frames that it sends while it works.

interface Steps {
  /** A command for building or testing, or for installing dependencies. */
  test: { cmd: string; ok: boolean; output: string }
  criterion: { id: string; status: string; reason: string }
  /** Why the build ends here. */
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
  /** With the step that a resumed build goes on with, if that is not the work of the tool. */
  | { type: 'iteration'; n: number; max: number; step?: string }
  /** Added by the page when a stream is opened. The frames that follow may repeat those before it. */
  | { type: 'attached' }

export interface Iteration {
  n: number
  max: number
  step?: string
  steps: Step[]
}

const stepTypes: string[] = ['test', 'criterion', 'warning', 'gate', 'remediation', 'check'] satisfies Step['type'][]

const isStep = (frame: { type?: string }): frame is Step => stepTypes.includes(frame.type!)

/** Whether a frame is one to keep. The stream has others, such as the text that the tool prints. */
export const isBuildFrame = (value: { type?: string }): value is BuildFrame =>
  value.type === 'iteration' || value.type === 'planner' || isStep(value)

/** Drops each stream whose frames a later one has repeated. That of a resumed build repeats none. */
export function withoutRepeated(frames: BuildFrame[]): BuildFrame[] {
  const starts = frames.flatMap(({ type }, index) => (type === 'attached' ? index : []))
  const streams: BuildFrame[][] = []
  for (const [index, start] of [0, ...starts].entries()) {
    const stream = frames.slice(start, starts[index])
    while (streams.length && isWithin(streams.at(-1)!, stream)) streams.pop()
    streams.push(stream)
  }
  return streams.flat()
}

/** Whether the stream has all these frames in this order. It can have others between them: a slow client misses some. */
function isWithin(frames: BuildFrame[], stream: BuildFrame[]): boolean {
  const left = frames.map((frame) => JSON.stringify(frame))
  for (const frame of stream) if (JSON.stringify(frame) === left[0]) left.shift()
  return !left.length
}

/** Oldest first. A resumed build begins again with the first iteration. */
export function iterationsOf(frames: BuildFrame[]): Iteration[] {
  const iterations: Iteration[] = []
  for (const frame of withoutRepeated(frames)) {
    const steps = iterations.at(-1)?.steps
    if (frame.type === 'warning' && steps?.at(-1)?.type === 'gate') steps.pop() // that review could not be made
    if (frame.type === 'iteration') iterations.push({ n: frame.n, max: frame.max, step: frame.step, steps: [] })
    else if (isStep(frame)) steps?.push(frame)
  }
  return iterations
}

/** What was found in one iteration, in a few words. */
export function summaryOf({ steps }: Iteration): { tone: 'good' | 'bad' | 'busy'; text: string } {
  const failed = steps.filter((step) => step.type === 'test' && !step.ok).length
  const criteria = steps.filter((step) => step.type === 'criterion')
  const met = criteria.filter(({ status }) => status === 'met').length
  const review = steps.findLast((step) => step.type === 'gate')
  const hasEndedEarly = steps.some(({ type }) => type === 'warning')
  const text = [
    failed && `${failed} failed ${failed === 1 ? 'command' : 'commands'}`,
    criteria.length && `${met} of ${criteria.length} criteria met`,
    review && (review.verdict === 'pass' ? 'review passed' : 'review asks for changes'),
    hasEndedEarly && 'ended early',
  ]
  const isBad = hasEndedEarly || failed || met < criteria.length || review?.verdict === 'must-fix'
  return { tone: isBad ? 'bad' : review ? 'good' : 'busy', text: text.filter(Boolean).join(', ') }
}
