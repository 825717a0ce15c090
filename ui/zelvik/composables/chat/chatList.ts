// The conversations of an account. Lists live as long as the window, so that leaving the page interrupts nothing.

import { computed, effectScope, reactive, shallowReactive, shallowRef, watch } from 'vue'
import type { Chat } from './chat'
import { LegacyChat } from './legacyChat'
import { RuntimeChat } from './runtimeChat'
import { notifyUser } from '../notifyUser'
import { accountOf, bridge } from '../useBridge'
import { hasEvents } from './sessionRoutes'
import {
  ConversationStore,
  EarlierConversations,
  listedOf,
  newConversation,
  type Conversation,
  type ListedConversation,
} from '../../utils/chat/conversations'
import { waitsForUser } from '../../utils/chat/turns'
import { workspaceOf } from '../../utils/accounts'
import { Database } from '../../utils/database'
import { describeError, type UserError } from '../../utils/errors'

const database = new Database('conversations')

export class ChatList {
  readonly state = reactive({ loaded: false, error: undefined as UserError | undefined })
  /** The id of the conversation that the page showed last. */
  lastOpened = ''

  /** The saved conversations, by id. */
  private readonly listed = shallowReactive(new Map<string, ListedConversation>())
  /** Those of them that were answering or have been opened. */
  private readonly chats = shallowReactive(new Map<string, Chat>())
  private readonly removed = new Set<string>()
  private readonly store: ConversationStore

  private readonly sorted = computed(() =>
    [...this.listed.values()].sort((a, b) => Number(a.updatedAt < b.updatedAt) - Number(a.updatedAt > b.updatedAt)),
  )

  // The same array while it has the same chats, so that an answer that grows renders no lists again.
  private readonly waitingNow = computed<Chat[]>((before) => {
    const now = [...this.chats.values()].filter(({ state }) => state.turns.slice(-1).some(waitsForUser))
    return before?.length === now.length && now.every((chat) => before.includes(chat)) ? before : now
  })

  constructor(
    private readonly account: string,
    private readonly legacy: boolean,
  ) {
    this.store = new ConversationStore(database, account, new EarlierConversations(localStorage, account))
    void this.load()
  }

  /** To be repeated after an error. */
  async load() {
    this.state.error = undefined
    try {
      for (const each of await this.store.list()) this.listed.set(each.id, each)
    } catch (reason) {
      this.state.error = describeError(reason)
      return
    }
    this.state.loaded = true
    for (const { id, answering } of this.newestFirst) if (answering) void this.find(id).catch(() => {})
    void this.adopt(new EarlierConversations(localStorage, workspaceOf(this.account))).catch(() => {}) // next time
  }

  get newestFirst(): ListedConversation[] {
    return this.sorted.value
  }

  /** The chats that go on only when the user has answered them. */
  get waiting(): Chat[] {
    return this.waitingNow.value
  }

  /** Undefined if the list doesn't have it. */
  async find(id: string): Promise<Chat | undefined> {
    if (this.listed.has(id) && !this.chats.has(id)) {
      const conversation = await this.store.load(id)
      if (this.listed.has(id) && !this.chats.has(id)) this.chats.set(id, this.connect(conversation))
    }
    return this.chats.get(id)
  }

  /**
   * A conversation that joins the list with its first message. It begins with the preferred provider, or else with the
   * model that was used last.
   */
  create(preferred?: { provider: string; model: string }): Chat {
    if (preferred?.provider)
      return this.connect(newConversation({ providerId: preferred.provider, modelId: preferred.model }))
    const { providerId, modelId, effort } = this.newestFirst[0]?.choice ?? {}
    return this.connect(newConversation({ providerId, modelId, effort }))
  }

  async remove({ conversation: { id } }: Chat) {
    this.removed.add(id) // keeps a running answer from saving it again
    try {
      await this.store.remove(id)
    } catch (reason) {
      this.removed.delete(id)
      throw reason
    }
    this.chats.delete(id)
    this.listed.delete(id)
  }

  async save(chat: Chat) {
    const { conversation } = chat
    if (!conversation.title || this.removed.has(conversation.id)) return
    this.chats.set(conversation.id, chat)
    this.listed.set(conversation.id, listedOf(conversation))
    await this.store.save(conversation)
  }

  /**
   * Earlier versions had one list for everybody in the workspace. The ledger tells whose conversations they are; those
   * of the legacy generation, which it doesn't know, go to the first user.
   */
  private async adopt(shared: EarlierConversations) {
    for (const conversation of shared.all()) {
      const session = conversation.sessions.at(-1)
      if (!this.legacy && !(session && (await hasEvents(session.id)))) continue
      // After a crash, one that has been adopted may still be there, in its earlier state.
      if (!this.listed.has(conversation.id)) {
        await this.store.save(conversation)
        this.listed.set(conversation.id, listedOf(conversation))
      }
      shared.remove(conversation.id)
    }
  }

  private connect(conversation: Conversation): Chat {
    const chat: Chat = new (this.legacy ? LegacyChat : RuntimeChat)(reactive(conversation), () => this.save(chat))
    return chat
  }
}

const lists = new Map<string, ChatList>()

export function chatListOf(account: string, legacy: boolean): ChatList {
  const key = `${legacy ? 'legacy' : 'runtime'}:${account}`
  if (!lists.has(key)) lists.set(key, new ChatList(key, legacy))
  return lists.get(key)!
}

const watched = shallowRef<ChatList>()
export const waitingChats = computed(() => watched.value?.waiting ?? [])

let watching = false

/** From now on, the user learns on any page of a chat that waits for an answer. Later calls do nothing. */
export function watchChats() {
  if (watching || !window.zelvik) return
  watching = true
  effectScope(true).run(() => {
    watch(
      () => bridge.info?.has_auth && accountOf(bridge.info),
      (account) => (watched.value = account ? chatListOf(account, false) : undefined),
      { immediate: true },
    )
    watch(waitingChats, (chats, before) => {
      for (const chat of chats)
        if (!before.includes(chat)) void notifyUser('A chat waits for you', chat.conversation.title)
    })
  })
}
