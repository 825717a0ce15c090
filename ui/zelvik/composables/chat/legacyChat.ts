// A conversation on the legacy generation. The bridge stores nothing, so the page keeps the turns, and an answer ends
// with its connection.

import { reactive } from 'vue'
import type { Chat, ChatState } from './chat'
import { fetchBridge } from '../useBridge'
import { batched } from '../../utils/chat/batch'
import { labelOf, type Target } from '../../utils/chat/choices'
import { titleOf, type Conversation } from '../../utils/chat/conversations'
import { applyFrame, type Frame } from '../../utils/chat/legacyFrames'
import { endTurn, messagesOf, type Turn } from '../../utils/chat/turns'
import { describeError } from '../../utils/errors'
import { readEventStream } from '../../utils/eventStream'

// Each answer holds one of the few connections to the bridge.
const MAX_ANSWERS = 2
let runningAnswers = 0

export class LegacyChat implements Chat {
  readonly state: ChatState
  private connection = new AbortController()

  constructor(
    readonly conversation: Conversation,
    private readonly save: () => Promise<void>,
  ) {
    for (const turn of conversation.turns) if (turn.state === 'running') endTurn(turn, 'stopped')
    this.state = reactive({ turns: conversation.turns, loaded: true, running: false })
  }

  async send(input: string, target: Target) {
    if (runningAnswers >= MAX_ANSWERS)
      throw new Error('Two answers are being written. Wait for one of them, or stop it.')
    const { conversation } = this
    const messages = [...messagesOf(conversation.turns), { role: 'user', content: input }]
    const id = crypto.randomUUID()
    conversation.turns.push({ id, input, state: 'running', parts: [] })
    conversation.notes[id] = { model: labelOf(target), sources: [] }
    conversation.title ||= titleOf(input)
    conversation.updatedAt = new Date().toISOString()
    void this.answer(conversation.turns.at(-1)!, { model: target.modelId, stream: true, messages })
  }

  async stop() {
    this.connection.abort()
  }

  private async answer(turn: Turn, body: object) {
    const { signal } = (this.connection = new AbortController())
    const notes = this.conversation.notes[turn.id]!
    const batch = batched((frames: Frame[]) => frames.forEach((frame) => applyFrame(turn, notes, frame)))
    const beforeUnload = () => {
      this.connection.abort()
      void this.saveOrReport()
    }
    void this.saveOrReport()
    window.addEventListener('beforeunload', beforeUnload)
    this.state.running = true
    ++runningAnswers
    try {
      const response = await fetchBridge('/v1/chat/completions', { method: 'POST', body, signal })
      for await (const frame of readEventStream(response)) batch.add(frame)
    } catch (reason) {
      if (!signal.aborted) turn.error = (reason as Error).message
    }
    --runningAnswers
    this.state.running = false
    window.removeEventListener('beforeunload', beforeUnload)
    batch.flush()
    if (turn.state === 'running') endTurn(turn, signal.aborted ? 'stopped' : 'failed')
    await this.saveOrReport()
  }

  private async saveOrReport() {
    try {
      await this.save()
      this.state.error = undefined
    } catch (reason) {
      this.state.error = describeError(reason)
    }
  }
}
