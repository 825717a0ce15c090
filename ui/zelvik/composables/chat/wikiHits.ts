import { readDocument, searchDocumentsWith } from '../useDocuments'
import { bestPassage, keywords, MAX_HITS, type WikiHit } from '../../utils/chat/instructions'
import { parseBody, plainText } from '../../utils/richText'

/** The best passages for a question. A failed search finds nothing: the model can answer without them. */
export async function findWikiHits(question: string): Promise<WikiHit[]> {
  const words = keywords(question)
  if (!words.length) return []
  const query = words.map((word) => `"${word}"`).join(' OR ')
  const rows = await searchDocumentsWith({ query, question, space: 0, limit: MAX_HITS }).catch(() => [])
  return Promise.all(
    rows.map(async ({ id, title, snippet }) => {
      const document = await readDocument(id).catch(() => undefined)
      return { id, title, text: document ? bestPassage(plainText(parseBody(document.body)), words) : snippet }
    }),
  )
}
