// What the page remembers of each conversation, one localStorage item each. The messages are in the bridge's ledger,
// except with the legacy generation.

import type { Choice } from './choices'
import type { Source } from './instructions'
import type { Posture } from './protocol'
import type { Turn } from './turns'

/** A session of the runtime. Its posture and tool profile are fixed, so changing either needs a new one. */
export interface Session {
  id: string
  posture: Posture
  toolProfile: string
  /** With these two keys, admitting the session again returns its current segment. */
  admissionKey: string
  selection: { key: string; providerId: string; modelId: string }
  /** The ledger doesn't record steering. `after` is the sequence of the event that came before it. */
  steering: { after: number; text: string }[]
}

export interface TurnNotes {
  model: string
  sources: Source[]
}

export interface Conversation {
  id: string
  /** Empty until the first message. */
  title: string
  updatedAt: string
  /** An answer was being written when this was saved. */
  answering?: boolean
  choice: Partial<Choice>
  /** Oldest first; only the last one gets new turns. */
  sessions: Session[]
  /** By turn id. */
  notes: Record<string, TurnNotes>
  /** Only with the legacy generation. */
  turns: Turn[]
}

export const newConversation = (choice: Partial<Choice> = {}): Conversation => ({
  id: crypto.randomUUID(),
  title: '',
  updatedAt: '',
  choice,
  sessions: [],
  notes: {},
  turns: [],
})

export const titleOf = (input: string) => [...input.trim().slice(0, 400).replace(/\s+/g, ' ')].slice(0, 80).join('')

/** The name under which earlier versions kept what belongs to everybody in the workspace. */
export const workspaceOf = (account: string) => account.replace(/:\d+$/, '')

/** The stored conversations of one account. */
export class ConversationStore {
  private readonly prefix: string

  constructor(
    private readonly storage: Storage,
    account: string,
  ) {
    this.prefix = `chat:${account}:`
  }

  /** Skips items that can't be read. */
  load(): Conversation[] {
    const keys = Array.from({ length: this.storage.length }, (_, index) => this.storage.key(index)!)
    const { length } = this.prefix
    return keys
      .filter((key) => key.startsWith(this.prefix) && !key.includes(':', length)) // not those of the workspace's users
      .flatMap((key) => parse(this.storage.getItem(key)!) ?? [])
  }

  save(conversation: Conversation) {
    try {
      this.storage.setItem(this.prefix + conversation.id, JSON.stringify(conversation))
    } catch {
      throw new Error('There is no room to save this conversation. Remove some old ones from the list.')
    }
  }

  remove({ id }: Conversation) {
    this.storage.removeItem(this.prefix + id)
  }
}

function parse(text: string): Conversation | undefined {
  try {
    const stored = JSON.parse(text)
    const valid = typeof stored.id === 'string' && Array.isArray(stored.sessions) && Array.isArray(stored.turns)
    return valid ? { ...newConversation(), ...stored } : undefined
  } catch {
    return undefined
  }
}
