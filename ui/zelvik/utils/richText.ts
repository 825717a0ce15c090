// Parses a document body (rich-text JSON or Markdown) into the tree that RichText renders. The tree never contains
// HTML.

import { lexer, type Token, type Tokens } from 'marked'

export interface Mark {
  type: string
  attrs?: Record<string, unknown>
}

export interface RichNode {
  type: string
  text?: string
  attrs?: Record<string, unknown>
  marks?: Mark[]
  content?: RichNode[]
}

export function parseBody(body: string): RichNode {
  return parseTree(body) ?? { type: 'doc', content: markdownNodes(lexMarkdown(body)) }
}

function parseTree(body: string): RichNode | undefined {
  if (!body.trimStart().startsWith('{')) return
  try {
    const tree = JSON.parse(body)
    if (tree.type === 'doc') return tree
  } catch {
    // Text that happens to begin with a brace.
  }
}

// The lexer and the conversion are recursive. Text that is nested too deeply for them is shown as code.

export function lexMarkdown(markdown: string): Token[] {
  try {
    return lexer(markdown, { gfm: true, breaks: true })
  } catch {
    return [{ type: 'code', raw: markdown, text: markdown }]
  }
}

export function markdownNodes(tokens: Token[]): RichNode[] {
  try {
    return blocks(tokens)
  } catch {
    return [{ type: 'codeBlock', content: [plain(tokens.map(({ raw }) => raw).join(''))] }]
  }
}

export const objectsIn = <T>(value: unknown): T[] =>
  Array.isArray(value) ? value.filter((item) => item && typeof item === 'object') : []

/** The texts of a tree, joined by spaces. Iterative, because it is called for trees that are too deep for recursion. */
export function plainText(node: RichNode): string {
  const texts: string[] = []
  const rest = [node]
  for (let next = rest.pop(); next; next = rest.pop()) {
    if (next.text && typeof next.text === 'string') texts.push(next.text)
    rest.push(...objectsIn<RichNode>(next.content).reverse())
  }
  return texts.join(' ')
}

const plain = (text: string, marks: Mark[] = []): RichNode => ({ type: 'text', text, marks })
const blocks = (tokens: Token[]) => tokens.flatMap(block)
const paragraph = (content: RichNode[]): RichNode => ({ type: 'paragraph', content })

function block(token: Token): RichNode[] {
  switch (token.type) {
    case 'space':
    case 'def':
    case 'checkbox':
      return []
    case 'heading':
      return [{ type: 'heading', attrs: { level: token.depth }, content: inline(token.tokens) }]
    case 'code':
      return [{ type: 'codeBlock', attrs: { language: token.lang?.split(/\s/)[0] }, content: [plain(token.text)] }]
    case 'blockquote':
      return [{ type: 'blockquote', content: blocks(token.tokens ?? []) }]
    case 'hr':
      return [{ type: 'horizontalRule' }]
    case 'list':
      return [list(token as Tokens.List)]
    case 'table':
      return [table(token as Tokens.Table)]
    case 'html':
      return [paragraph([plain(token.raw.trim())])]
    default:
      return [paragraph(inline(('tokens' in token && token.tokens) || [token]))]
  }
}

const list = ({ ordered, start, items }: Tokens.List): RichNode => ({
  type: ordered ? 'orderedList' : 'bulletList',
  attrs: { start },
  content: items.map(({ task, checked, tokens }) => ({
    type: task ? 'taskItem' : 'listItem',
    attrs: { checked },
    content: blocks(tokens),
  })),
})

function table({ header, rows }: Tokens.Table): RichNode {
  const row = (type: string, cells: Tokens.TableCell[]): RichNode => ({
    type: 'tableRow',
    content: cells.map(({ tokens }) => ({ type, content: [paragraph(inline(tokens))] })),
  })
  return { type: 'table', content: [row('tableHeader', header), ...rows.map((cells) => row('tableCell', cells))] }
}

const markNames: Record<string, string> = { strong: 'bold', em: 'italic', del: 'strike' }

function inline(tokens: Token[] = [], marks: Mark[] = []): RichNode[] {
  return tokens.flatMap((token) => {
    switch (token.type) {
      case 'br':
        return [{ type: 'hardBreak' }]
      case 'codespan':
        return [plain(token.text, [...marks, { type: 'code' }])]
      case 'strong':
      case 'em':
      case 'del':
        return inline(token.tokens, [...marks, { type: markNames[token.type]! }])
      case 'link':
        return inline(token.tokens, [...marks, { type: 'link', attrs: { href: token.href } }])
      case 'image':
        return [{ type: 'image', attrs: { src: token.href, alt: token.text } }]
      case 'html':
        return /^<br\s*\/?>$/i.test(token.raw) ? [{ type: 'hardBreak' }] : [plain(token.raw, marks)]
      case 'escape':
        return [plain(token.text, marks)]
      case 'checkbox':
        return []
      default:
        return 'tokens' in token && token.tokens
          ? inline(token.tokens, marks)
          : [plain(decodeEntities(token.raw), marks)]
    }
  })
}

const entities = new Map(Object.entries({ amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: '\u00a0' }))

// Markdown allows character references such as &amp; and &#39;.
function decodeEntities(text: string): string {
  return text.replace(/&(?:#(\d{1,7})|#x([\da-f]{1,6})|(\w+));/gi, (whole, decimal, hex, name) => {
    if (name) return entities.get(name) ?? whole
    const code = decimal ? Number(decimal) : parseInt(hex, 16)
    return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : whole
  })
}
