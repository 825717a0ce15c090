// The documents kept on this computer, read and written through the wiki tools.

import { callTool } from './useBridge'
import { anyWord, everyWord } from '../utils/search'

export interface Space {
  id: number
  name: string
}

export interface DocumentRow {
  id: number
  title: string
  snippet: string
  space_id: number | null
  updated_at: string
}

export interface WikiDocument extends Omit<DocumentRow, 'snippet'> {
  summary: string
  body: string
}

interface Rows<T> {
  rows: T[] | null
}

export async function listSpaces(signal?: AbortSignal) {
  const { data } = await callTool<Rows<Space>>('zelvik_list_spaces', {}, { signal, repeatable: true })
  return data.rows ?? []
}

export async function recentDocuments(space: number, limit: number, signal?: AbortSignal) {
  const args = { limit, space_id: space }
  const { data } = await callTool<Rows<DocumentRow>>('zelvik_list_recent', args, { signal, repeatable: true })
  return data.rows ?? []
}

/** Documents with every word of the query; when there are none, those with any of them, and `loose` is set. */
export async function searchDocuments(query: string, space: number, limit: number, signal?: AbortSignal) {
  const ask = async (text: string) => {
    const args = { query: text, limit, space_id: space }
    const { data } = await callTool<Rows<DocumentRow>>('zelvik_search', args, { signal, repeatable: true })
    return data.rows ?? []
  }
  const strict = everyWord(query)
  if (!strict) return { rows: [], loose: false }
  const rows = await ask(strict)
  const wider = anyWord(query)
  if (rows.length || wider === strict) return { rows, loose: false }
  return { rows: await ask(wider), loose: true }
}

export async function readDocument(id: number, signal?: AbortSignal): Promise<WikiDocument> {
  const { text, data } = await callTool<Omit<WikiDocument, 'body'>>(
    'zelvik_read_doc',
    { id },
    { signal, repeatable: true },
  )
  // The text is the title as a heading, a blank line, and the body.
  return { ...data, body: text.slice(`# ${data.title}\n\n`.length) }
}

export async function createDocument(title: string, body: string, space = 0) {
  const { data } = await callTool<{ id: number }>('zelvik_create_doc', { title, body, space_id: space })
  return data.id
}

export const appendToDocument = (id: number, content: string) => callTool('zelvik_append_to_doc', { id, content })

/** Fails when writing is switched off. That is looked at before the title, so a blank one asks without writing. */
export async function checkWriting() {
  const answer = await callTool('zelvik_create_doc', { title: '' }, { repeatable: true }).catch((reason) => reason)
  if (answer instanceof Error && /^write tools disabled/.test(answer.message)) throw answer
}
