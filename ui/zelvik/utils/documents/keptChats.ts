// What the page keeps of the questions about documents, as the bridge stores none of them.

import type { Question } from './questions'
import { workspaceOf } from '../chat/conversations'
import { moveStored, readStored, writeStored } from '../storage'

export interface KeptChat {
  doc: number
  /** The conversation's name in the bridge. It is not a number, as that would be a conversation in the cloud. */
  id: string
  questions: Question[]
}

const MAX_CHATS = 50
const keyOf = (account: string) => `document-chats:${account}`

function keptChats(account: string): KeptChat[] {
  // Earlier versions had one list for everybody in the workspace. It goes to the first user.
  moveStored(keyOf(workspaceOf(account)), keyOf(account))
  return readStored<KeptChat[]>(keyOf(account), [])
}

export const loadChat = (account: string, doc: number) => keptChats(account).find((chat) => chat.doc === doc)

/** Replaces the document's earlier chat. Old chats of other documents make room for it. */
export function saveChat(account: string, chat: KeptChat) {
  const others = keptChats(account).filter(({ doc }) => doc !== chat.doc)
  const chats = [...(chat.questions.length ? [chat] : []), ...others].slice(0, MAX_CHATS)
  for (;;) {
    try {
      return writeStored(keyOf(account), chats)
    } catch {
      if (chats.length < 2) throw new Error('There is no room to keep this conversation. It is gone after a reload.')
      chats.length = Math.ceil(chats.length / 2)
    }
  }
}
