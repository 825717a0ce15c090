// What the page keeps of the questions about documents, as the bridge stores none of them.

import type { Question } from './questions'
import { workspaceOf } from '../chat/conversations'
import { Database } from '../database'
import { readStored } from '../storage'

export interface KeptChat {
  doc: number
  /** The conversation's name in the bridge. It is not a number, as that would be a conversation in the cloud. */
  id: string
  questions: Question[]
}

const database = new Database('document-chats')
const keyOf = (account: string, doc: number) => `${account} ${doc}`

export async function loadChat(account: string, doc: number): Promise<KeptChat | undefined> {
  await takeOverEarlier(account)
  const text = await database.get(keyOf(account, doc))
  return text === undefined ? undefined : JSON.parse(text)
}

/** Replaces the document's earlier chat. */
export const saveChat = (account: string, chat: KeptChat) =>
  database.write({ [keyOf(account, chat.doc)]: chat.questions.length ? JSON.stringify(chat) : undefined })

/**
 * Earlier versions had one list in localStorage, and before that one for everybody in the workspace, which goes to the
 * first user.
 */
async function takeOverEarlier(account: string) {
  const names = [account, workspaceOf(account)].map((owner) => `document-chats:${owner}`)
  const name = names.find((each) => localStorage.getItem(each) !== null)
  if (!name) return
  const news: Record<string, string> = {}
  for (const chat of readStored<KeptChat[]>(name, [])) {
    const key = keyOf(account, chat.doc)
    // After a crash, what has been taken over may still be there.
    if ((await database.get(key)) === undefined) news[key] = JSON.stringify(chat)
  }
  await database.write(news)
  localStorage.removeItem(name)
}
