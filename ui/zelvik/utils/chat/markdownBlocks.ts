import { lexMarkdown, markdownNodes, type RichNode } from '../richText'

// More text can still change the last blocks: "1. a", a blank line and "2" become one list when the dot arrives.
const OPEN_TOKENS = 3

/**
 * Returns a parser for Markdown that grows at its end. It parses only the last blocks again and returns the same
 * objects for the others, so that rendering can skip them.
 */
export function growingMarkdown(): (markdown: string) => RichNode[] {
  let settledText = ''
  let settledNodes: RichNode[] = []
  return (markdown) => {
    markdown = markdown.replace(/\r\n?/g, '\n')
    if (!markdown.startsWith(settledText)) [settledText, settledNodes] = ['', []]
    const rest = markdown.slice(settledText.length)
    const tokens = lexMarkdown(rest)
    const settled = tokens.slice(0, -OPEN_TOKENS)
    const text = settled.map(({ raw }) => raw).join('')
    if (!rest.startsWith(text)) return [...settledNodes, ...markdownNodes(tokens)]
    settledText += text
    settledNodes.push(...markdownNodes(settled))
    return [...settledNodes, ...markdownNodes(tokens.slice(-OPEN_TOKENS))]
  }
}
