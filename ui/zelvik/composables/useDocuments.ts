// Reads and writes the locally cached documents through the wiki tools.

import { bridge, callTool } from './useBridge'
import { anyWordQuery, allWordsQuery } from '../utils/search'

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
  const { data } = await callTool<Rows<Space>>('zelvik_list_spaces', {}, { signal, retry: true })
  return data.rows ?? []
}

export async function recentDocuments(space: number, limit: number, signal?: AbortSignal) {
  const args = { limit, space_id: space }
  const { data } = await callTool<Rows<DocumentRow>>('zelvik_list_recent', args, { signal, retry: true })
  return data.rows ?? []
}

export interface Search {
  /** In the full-text query language. */
  query: string
  /** What the user has written. The search by meaning compares it with the documents, and is left out if it is empty. */
  question: string
  space: number
  limit: number
}

export async function searchDocumentsWith({ space, ...search }: Search, signal?: AbortSignal) {
  const args = { ...search, space_id: space }
  const { data } = await callTool<Rows<DocumentRow>>('zelvik_search', args, { signal, retry: true })
  return data.rows ?? []
}

/** Finds documents with all words of the question. If there are none, finds those with any word and sets `loose`. */
export async function searchDocuments(question: string, space: number, limit: number, signal?: AbortSignal) {
  const strict = allWordsQuery(question)
  if (!strict) return { rows: [], loose: false }
  const rows = await searchDocumentsWith({ query: strict, question, space, limit }, signal)
  const wider = anyWordQuery(question)
  if (rows.length || wider === strict) return { rows, loose: false }
  // Without the search by meaning: it has just found nothing, or is too busy to answer.
  return { rows: await searchDocumentsWith({ query: wider, question: '', space, limit }, signal), loose: true }
}

async function read(id: number, source: boolean, signal?: AbortSignal): Promise<WikiDocument> {
  const args = { id, source }
  const { text, data } = await callTool<Omit<WikiDocument, 'body'>>('zelvik_read_doc', args, { signal, retry: true })
  // The text is the title as a heading, a blank line, and the body.
  return { ...data, body: text.slice(`# ${data.title}\n\n`.length) }
}

export const readDocument = (id: number, signal?: AbortSignal) => read(id, true, signal)

/** The body as a model should get it: Markdown without pictures. */
export const readDocumentForModel = (id: number) => read(id, false)

export async function createDocument(title: string, body: string, space = 0) {
  const { data } = await callTool<{ id: number }>('zelvik_create_doc', { title, body, space_id: space })
  return data.id
}

/** As a paragraph of its own: the tool itself only begins a new line. */
export const appendToDocument = (id: number, content: string) =>
  callTool('zelvik_append_to_doc', { id, content: `\n${content}` })

/**
 * Throws if writing is disabled or nobody is signed in. The tool checks the first before the title, so an empty title
 * writes nothing.
 */
export async function assertWritable() {
  const outcome = await callTool('zelvik_create_doc', { title: '' }, { retry: true }).catch((reason) => reason)
  if (outcome instanceof Error && /^write tools disabled/.test(outcome.message)) throw outcome
  if (!bridge.info?.has_auth) throw new Error('not signed in')
}
