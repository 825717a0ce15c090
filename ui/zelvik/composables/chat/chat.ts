import type { Target } from '../../utils/chat/choices'
import type { Conversation } from '../../utils/chat/conversations'
import type { Resolution } from '../../utils/chat/protocol'
import type { ApprovalPart, QuestionPart, Turn } from '../../utils/chat/turns'
import type { UserError } from '../../utils/errors'

export interface ChatState {
  turns: Turn[]
  loaded: boolean
  /** An answer is being written. */
  running: boolean
  /** Why the conversation is not up to date. */
  error?: UserError
}

/** A conversation with its connection to the bridge. `conversation` and `state` are reactive. */
export interface Chat {
  readonly conversation: Conversation
  readonly state: ChatState
  /** Called when the conversation is shown and hidden. An answer goes on while it is hidden. */
  show?(): void
  hide?(): void
  /** Resolves when the message has been accepted, not when the answer is complete. */
  send(input: string, target: Target): Promise<void>
  stop(): Promise<void>
  steer?(input: string): Promise<void>
  resolve?(request: ApprovalPart | QuestionPart, resolution: Resolution): Promise<void>
}
