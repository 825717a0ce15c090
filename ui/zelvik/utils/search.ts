// Builds full-text queries from user input. Each word is quoted, so that colons and dashes are not read as operators.

import { parseBody, type RichNode } from './richText'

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

// In the private use area, so that they are letters to the Markdown parser and stand in no document.
const START = '\ue000'
const END = '\ue001'

/**
 * Splits a snippet into matches and other text, without the signs of Markdown. Matches are in square brackets, but so
 * is some document text.
 */
export function excerpt(snippet: string, input: string): { text: string; match: boolean }[] {
  const prefixes = words(input).map((word) => word.toLowerCase().slice(0, 3))
  const marked = snippet.replace(/\[([^[\]]+)\](?!\()/g, (text, inner: string) =>
    prefixes.some((prefix) => inner.toLowerCase().startsWith(prefix)) ? START + inner + END : text,
  )
  return withoutMarkdown(marked)
    .split(new RegExp(`(${START}[^${END}]*${END})`))
    .filter(Boolean)
    .map((text) => (text.startsWith(START) ? { text: text.slice(1, -1), match: true } : { text, match: false }))
}

/** The text may begin and end anywhere, also within a link or bold text. */
function withoutMarkdown(text: string): string {
  const whole = text.replace(/^([^[\]]*)\]\([^)\s]*\)/, '$1').replace(/\[([^[\]]*)\]\([^)\s]*$/, '$1')
  return textOf(parseBody(whole))
    .replace(/\*\*|__|~~|`+|(?<=^\W*)#+ |\|[-|: ]*/g, ' ')
    .replace(/\s+/g, ' ')
}

const textOf = ({ type, text, content = [] }: RichNode): string => {
  if (type === 'hardBreak') return ' '
  return text ?? content.map(textOf).join(type === 'paragraph' || type === 'heading' ? '' : ' ')
}
