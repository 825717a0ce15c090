// The conversations of an account. Lists live as long as the window, so that leaving the page interrupts nothing.

import { computed, effectScope, reactive, shallowReactive, shallowRef, watch } from 'vue'
import type { Chat } from './chat'
import { LegacyChat } from './legacyChat'
import { RuntimeChat } from './runtimeChat'
import { notifyUser } from '../notifyUser'
import { accountOf, bridge } from '../useBridge'
import { hasEvents } from './sessionRoutes'
import { ConversationStore, newConversation, workspaceOf, type Conversation } from '../../utils/chat/conversations'
import { waitsForUser } from '../../utils/chat/turns'

/** Whether the chat goes on only when the user has answered it. */
export const waits = ({ state }: Chat) => state.turns.slice(-1).some(waitsForUser)

export class ChatList {
  /** The id of the conversation that the page showed last. */
  lastOpened = ''

  /** The saved conversations, by id. */
  private readonly chats = shallowReactive(new Map<string, Chat>())
  private readonly store: ConversationStore

  constructor(
    account: string,
    private readonly legacy: boolean,
  ) {
    this.store = new ConversationStore(localStorage, account)
    for (const conversation of this.store.load()) this.chats.set(conversation.id, this.connect(conversation))
    void this.adopt(new ConversationStore(localStorage, workspaceOf(account))).catch(() => {}) // next time
  }

  get newestFirst(): Chat[] {
    return [...this.chats.values()].sort((a, b) => b.conversation.updatedAt.localeCompare(a.conversation.updatedAt))
  }

  get waiting(): Chat[] {
    return [...this.chats.values()].filter(waits)
  }

  find(id: string) {
    return this.chats.get(id)
  }

  /**
   * A conversation that joins the list with its first message. It begins with the preferred provider, or else with the
   * model that was used last.
   */
  create(preferred?: { provider: string; model: string }): Chat {
    if (preferred?.provider)
      return this.connect(newConversation({ providerId: preferred.provider, modelId: preferred.model }))
    const { providerId, modelId, effort } = this.newestFirst[0]?.conversation.choice ?? {}
    return this.connect(newConversation({ providerId, modelId, effort }))
  }

  remove({ conversation }: Chat) {
    conversation.title = '' // keeps a running answer from saving it again
    this.chats.delete(conversation.id)
    this.store.remove(conversation)
  }

  save(chat: Chat) {
    if (!chat.conversation.title) return
    this.chats.set(chat.conversation.id, chat)
    this.store.save(chat.conversation)
  }

  /**
   * Earlier versions had one list for everybody in the workspace. The ledger tells whose conversations they are; those
   * of the legacy generation, which it doesn't know, go to the first user.
   */
  private async adopt(shared: ConversationStore) {
    for (const conversation of shared.load()) {
      const session = conversation.sessions.at(-1)
      if (!this.legacy && !(session && (await hasEvents(session.id)))) continue
      this.save(this.connect(conversation))
      shared.remove(conversation)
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
