// What the page keeps of the questions about documents, as the bridge stores none of them.

import type { Question } from './questions'
import { namePattern, workspaceOf } from '../accounts'
import { Database } from '../database'
import { keysOf, readStored } from '../storage'

export interface KeptChat {
  doc: number
  /** The conversation's name in the bridge. It is not a number, as that would be a conversation in the cloud. */
  id: string
  questions: Question[]
}

const database = new Database('document-chats')
const newKey = (account: string, doc: number) => `${account} ${doc}`
/** Where those that were found are stored: earlier versions had other keys. */
const foundKeys = new Map<string, string>()
const keyOf = (account: string, doc: number) => foundKeys.get(newKey(account, doc)) ?? newKey(account, doc)

export async function loadChat(account: string, doc: number): Promise<KeptChat | undefined> {
  await takeOverEarlier(account)
  const pattern = new RegExp(`^${namePattern(account)} ${doc}$`)
  const key = (await database.keys('')).find((each) => pattern.test(each))
  if (!key) return undefined
  foundKeys.set(newKey(account, doc), key)
  return JSON.parse((await database.get(key))!)
}

/** Replaces the document's earlier chat, which has been loaded. */
export const saveChat = (account: string, chat: KeptChat) =>
  database.write({ [keyOf(account, chat.doc)]: chat.questions.length ? JSON.stringify(chat) : undefined })

/**
 * Earlier versions had one list in localStorage, and before that one for everybody in the workspace, which goes to the
 * first user.
 */
async function takeOverEarlier(account: string) {
  const owners = [account, workspaceOf(account)].map(namePattern).join('|')
  const pattern = new RegExp(`^document-chats:(${owners})$`)
  const name = keysOf(localStorage).find((key) => pattern.test(key))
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
