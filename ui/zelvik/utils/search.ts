// What a person types, as a full-text query. Each word is quoted, so that a title pasted with its colons and
// dashes is looked up and not read as operators.

/** Words and "quoted phrases", without those that hold nothing to look up. */
export function words(typed: string): string[] {
  const pieces = [...typed.matchAll(/"([^"]*)"?|[^\s"]+/g)].map(([whole, phrase]) => phrase ?? whole)
  return pieces.filter((piece) => /[\p{L}\p{N}]/u.test(piece))
}

// The last word may still be half typed, so it counts as a beginning.
const terms = (typed: string) =>
  words(typed).map((word, index, all) => `"${word}"${index === all.length - 1 && !/["\s]$/.test(typed) ? ' *' : ''}`)

export const everyWord = (typed: string) => terms(typed).join(' ')
export const anyWord = (typed: string) => terms(typed).join(' OR ')

/** A result's excerpt in pieces: matches come in square brackets, which the document's own text may hold too. */
export function excerpt(snippet: string, typed: string): { text: string; match: boolean }[] {
  const beginnings = words(typed).map((word) => word.toLowerCase().slice(0, 3))
  return snippet.split(/(\[[^[\]]+\])/).flatMap((piece) => {
    const inner = piece.startsWith('[') ? piece.slice(1, -1) : ''
    const match = inner !== '' && beginnings.some((beginning) => inner.toLowerCase().startsWith(beginning))
    return piece ? [{ text: match ? inner : piece, match }] : []
  })
}
