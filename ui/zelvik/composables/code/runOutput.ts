// What a run has said and done so far.

import { reactive } from 'vue'
import type { EventSourceMessage } from 'eventsource-parser'
import { keepAnswers, keptAnswersOf, keptOutputOf } from './keptRuns'
import { eventsAfter } from '../chat/sessionRoutes'
import { batched } from '../../utils/chat/batch'
import { applyEvent, type Turn } from '../../utils/chat/turns'
import {
  answeredAfter,
  cutOutput,
  emptyTurn,
  partsOf,
  textOfFrame,
  withoutSummary,
  type AnsweredRequest,
} from '../../utils/code/output'
import { isRunning, keyOf, type CodeRun } from '../../utils/code/runs'
import { describeError, type UserError } from '../../utils/errors'

export interface RunOutput {
  /** Reactive. */
  readonly state: { turn: Turn; loaded: boolean; error?: UserError }
  /** What has to be kept of it; empty if the ledger has it. */
  readonly text: string
  /** Reads what can be read without a stream. */
  load(): Promise<void>
  /** Adds a request that the user has just answered. */
  addAnswered(request: AnsweredRequest['request']): Promise<void>
  /** Called with the frames of each stream of /code-agent/attach. */
  beginStream(): void
  receive(frame: EventSourceMessage): void
  endStream(): void
}

const outputs = new Map<string, RunOutput>()

export function outputOf(run: CodeRun): RunOutput {
  const key = keyOf(run)
  if (!outputs.has(key)) outputs.set(key, run.runtimeSessionId ? new LedgerOutput(run) : new TextOutput(run))
  return outputs.get(key)!
}

/** As a page shows it, or tells the tool of a later run. Reactive. */
export const turnOf = (run: CodeRun) => withoutSummary(outputOf(run).state.turn)

/** The ledger has all events of a run that is bound to a session. The stream only tells when there are new ones. */
class LedgerOutput implements RunOutput {
  readonly state
  readonly text = ''
  private sequence = 0
  private loading = Promise.resolve()
  private readonly news = batched(() => void this.load())

  constructor(private readonly run: CodeRun) {
    this.state = reactive<RunOutput['state']>({ turn: emptyTurn(run.task), loaded: false })
  }

  load() {
    return (this.loading = this.loading.then(() => this.readLedger()))
  }

  async addAnswered() {} // the ledger has it too

  beginStream() {
    this.news.add(undefined)
  }

  receive() {
    this.news.add(undefined)
  }

  endStream() {
    this.news.add(undefined)
  }

  private async readLedger() {
    try {
      const events = await eventsAfter(this.run.runtimeSessionId!, this.sequence)
      const turns = this.sequence ? [this.state.turn] : []
      for (const event of events) applyEvent(turns, event)
      this.state.turn = turns.at(-1) ?? this.state.turn
      this.sequence = events.at(-1)?.sequence ?? this.sequence
      this.state.error = undefined
    } catch (reason) {
      this.state.error = describeError(reason)
    }
    this.state.loaded = true
  }
}

/** Of other runs there is only the text, which each new stream repeats, and what the page has kept. */
class TextOutput implements RunOutput {
  readonly state
  text = ''
  private answered: AnsweredRequest[] = []
  private loading?: Promise<void>
  private streamIsNew = false
  private readonly frames = batched((frames: EventSourceMessage[]) => this.apply(frames))

  constructor(private readonly run: CodeRun) {
    this.state = reactive<RunOutput['state']>({ turn: emptyTurn(run.task), loaded: isRunning(run) })
  }

  load() {
    return (this.loading ??= this.readKept())
  }

  async addAnswered(request: AnsweredRequest['request']) {
    const answered = answeredAfter(this.text, request)
    await this.load()
    this.answered.push(answered)
    this.show()
    await keepAnswers(this.run, this.answered).catch(() => {}) // then only this window has it
  }

  beginStream() {
    this.streamIsNew = true
  }

  receive(frame: EventSourceMessage) {
    this.frames.add(frame)
  }

  endStream() {
    this.frames.flush()
  }

  private async readKept() {
    this.answered = await keptAnswersOf(this.run).catch(() => [])
    const text = await keptOutputOf(this.run).catch(() => undefined)
    this.text ||= text ?? ''
    this.state.loaded = true
    this.show()
  }

  private apply(frames: EventSourceMessage[]) {
    for (const { event, data } of frames) if (event === 'runtime') applyEvent([this.state.turn], JSON.parse(data))
    const text = frames.map(textOfFrame).join('')
    if (!text) return
    this.text = cutOutput(this.streamIsNew ? text : this.text + text)
    this.streamIsNew = false
    this.show()
  }

  private show() {
    this.state.turn.parts = partsOf(this.text, this.answered)
  }
}
