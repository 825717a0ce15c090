// A conversation on the AI runtime. The ledger is the only source of its turns: the stream of a turn is a faster way to
// get the same events, and whatever it misses is read from the ledger.

import { reactive } from 'vue'
import type { Chat, ChatState } from './chat'
import { admitToConversation, eventsAfter, postToSession, runTurn } from './sessionRoutes'
import { findWikiHits } from './wikiHits'
import { sleep } from '../useBridge'
import { batched } from '../../utils/chat/batch'
import { labelOf, type Target } from '../../utils/chat/choices'
import { titleOf, type Conversation, type Session } from '../../utils/chat/conversations'
import { buildInstructions, checkLength } from '../../utils/chat/instructions'
import type { Admission, Resolution, RuntimeEvent } from '../../utils/chat/protocol'
import * as turns from '../../utils/chat/turns'
import { describeError } from '../../utils/errors'
import { explainFailure } from '../../utils/failures'

const POLL_MS = 200
const RETRY_MS = 2_000

export class RuntimeChat implements Chat {
  readonly state = reactive<ChatState>({ turns: [], loaded: false, running: false })

  /** By session id, the sequence of the last event that is in `state.turns`. */
  private readonly applied = new Map<string, number>()
  private shown = false
  private following = new AbortController()

  constructor(
    readonly conversation: Conversation,
    private readonly save: () => void,
  ) {}

  show() {
    this.shown = true
    void this.follow()
  }

  hide() {
    this.shown = false
    this.following.abort()
  }

  async send(input: string, target: Target) {
    checkLength(input)
    const admission = await this.admit(target)
    const session = this.session
    const request = await this.prepareTurn(input, target, admission)
    const connection = new AbortController()
    const events = runTurn(session.id, request, connection.signal)
    try {
      const first = await events.next()
      if (first.done || first.value.kind === 'error') {
        const cause = explainFailure(first.value?.data.code)
        throw new Error(cause ? `${cause.text} ${cause.advice}` : 'the message could not be saved')
      }
      this.apply(session, [first.value])
      this.state.running = true
    } catch (reason) {
      void this.follow() // the turn may have started all the same
      throw reason
    }
    void this.follow(connection, events)
  }

  async stop() {
    await postToSession([this.session.id, 'interrupt'], { SegmentID: this.lastTurn?.segmentId })
  }

  async steer(text: string) {
    checkLength(text)
    const { session } = this
    const { parts, segmentId } = this.lastTurn!
    // Shown before the request, because the provider's reaction may arrive before the response.
    const after = this.sequenceOf(session)
    const index = parts.push({ type: 'steering', text }) - 1
    try {
      await postToSession([session.id, 'steer'], { SegmentID: segmentId, Input: text })
    } catch (reason) {
      parts.splice(index, 1)
      throw reason
    }
    session.steering.push({ after, text })
    this.save()
  }

  async resolve({ type, requestId }: turns.ApprovalPart | turns.QuestionPart, resolution: Resolution) {
    await postToSession([this.session.id, type, requestId], resolution)
    await this.catchUp() // the resolution is not sent on the turn's stream
  }

  private get session() {
    return this.conversation.sessions.at(-1)!
  }

  private get lastTurn() {
    return this.state.turns.at(-1)
  }

  private sequenceOf({ id }: Session) {
    return this.applied.get(id) ?? 0
  }

  private async admit({ provider, providerId, modelId, posture }: Target): Promise<Admission> {
    const { id, sessions } = this.conversation
    const toolProfile = provider.capabilities.tools ? 'chat:general' : 'none'
    const selection = { key: crypto.randomUUID(), providerId, modelId }
    let session = sessions.at(-1)
    if (session?.posture !== posture || session.toolProfile !== toolProfile) {
      session = { id: '', posture, toolProfile, admissionKey: crypto.randomUUID(), selection, steering: [] }
    } else if (session.selection.providerId !== providerId || session.selection.modelId !== modelId) {
      // Saved first: once the bridge has the new selection, it refuses the old key.
      session.selection = selection
      this.save()
    }
    const admission = await admitToConversation(id, session)
    // A known session also gets a new id if the ledger no longer has it.
    if (admission.ID !== session.id) sessions.push({ ...session, id: admission.ID, steering: [] })
    return admission
  }

  /** Returns the body of the turn request, and saves what the ledger won't know about the turn. */
  private async prepareTurn(input: string, target: Target, admission: Admission) {
    const { conversation, lastTurn } = this
    const { capabilities } = target.provider
    // If the last turn failed before any output, the provider may have lost its session.
    const sessionInDoubt = lastTurn && turns.hasFailed(lastTurn) && !lastTurn.parts.length
    const resume = Boolean(capabilities.resume) && admission.SegmentResumable && !sessionInDoubt
    const hits = capabilities.tools ? [] : await findWikiHits(input)

    const requestId = crypto.randomUUID()
    conversation.notes[requestId] = { model: labelOf(target), sources: hits.map(({ id, title }) => ({ id, title })) }
    conversation.title ||= titleOf(input)
    conversation.updatedAt = new Date().toISOString()
    this.save()
    return {
      SegmentID: admission.SegmentID,
      RequestID: requestId,
      Profile: 'chat',
      Operation: 'respond',
      Input: input,
      Instructions: buildInstructions(resume ? [] : turns.messagesOf(this.state.turns), hits),
      ReasoningEffort: target.effort,
      Resume: resume,
    }
  }

  /** Keeps the turns up to date until the answer has ended or the conversation is hidden. */
  private async follow(connection = new AbortController(), stream?: AsyncGenerator<RuntimeEvent>) {
    this.following.abort()
    this.following = connection
    if (!this.shown) return connection.abort()
    const streamed = stream && this.lastTurn
    const streamEnded = stream && (await this.readStream(stream))
    while (!connection.signal.aborted) {
      try {
        await this.catchUp()
      } catch (reason) {
        this.state.error = describeError(reason)
        await sleep(RETRY_MS)
        continue
      }
      if (connection.signal.aborted) return
      // The bridge has ended the turn but could not store that.
      if (streamEnded && streamed?.state === 'running') turns.endTurn(streamed, 'failed')
      Object.assign(this.state, { loaded: true, error: undefined, running: this.lastTurn?.state === 'running' })
      if (!this.state.running) return
      await sleep(POLL_MS)
    }
  }

  /** Returns false if the stream broke off. */
  private async readStream(stream: AsyncGenerator<RuntimeEvent>): Promise<boolean> {
    const { session, lastTurn } = this
    const batch = batched((events: RuntimeEvent[]) => this.apply(session, events))
    let received = this.sequenceOf(session)
    try {
      for await (const event of stream) {
        if (event.sequence > received + 1) await this.catchUp()
        if (event.kind === 'error' && event.sequence <= received) lastTurn!.error = event.data.code // not stored
        received = event.sequence
        batch.add(event)
      }
      return true
    } catch {
      return false
    } finally {
      batch.flush()
    }
  }

  /** Reads what is new in the ledger. Calls may overlap with each other and with a stream. */
  private async catchUp() {
    const { sessions } = this.conversation
    for (const session of this.state.loaded ? sessions.slice(-1) : sessions)
      this.apply(session, await eventsAfter(session.id, this.sequenceOf(session)))
  }

  private apply(session: Session, events: RuntimeEvent[]) {
    const { steering } = session
    const shown = this.state.turns
    let sequence = this.sequenceOf(session)
    for (const event of events) {
      if (event.sequence !== sequence + 1) continue
      sequence = event.sequence
      turns.applyEvent(shown, event)
      for (const { after, text } of steering)
        if (after === sequence) shown.at(-1)?.parts.push({ type: 'steering', text })
    }
    this.applied.set(session.id, sequence)
  }
}
