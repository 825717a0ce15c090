// Builds full-text queries from user input. Each word is quoted, so that colons and dashes are not read as operators.

/** The words and "quoted phrases" that contain a letter or digit. */
export function words(input: string): string[] {
  const parts = [...input.matchAll(/"([^"]*)"?|[^\s"]+/g)].map(([whole, phrase]) => phrase ?? whole)
  return parts.filter((part) => /[\p{L}\p{N}]/u.test(part))
}

// The last word may be incomplete, so it is matched as a prefix.
const terms = (input: string) =>
  words(input).map((word, index, all) => `"${word}"${index === all.length - 1 && !/["\s]$/.test(input) ? ' *' : ''}`)

export const allWordsQuery = (input: string) => terms(input).join(' ')
export const anyWordQuery = (input: string) => terms(input).join(' OR ')

/** Splits a snippet into matches and other text. Matches are in square brackets, but so is some document text. */
export function excerpt(snippet: string, input: string): { text: string; match: boolean }[] {
  const prefixes = words(input).map((word) => word.toLowerCase().slice(0, 3))
  return snippet.split(/(\[[^[\]]+\])/).flatMap((part) => {
    const inner = part.startsWith('[') ? part.slice(1, -1) : ''
    const match = inner !== '' && prefixes.some((prefix) => inner.toLowerCase().startsWith(prefix))
    return part ? [{ text: match ? inner : part, match }] : []
  })
}
