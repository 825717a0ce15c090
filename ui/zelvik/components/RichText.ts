// Renders a document body. Only the node and mark types listed here become elements; any other node is rendered as its
// text.

import { defineComponent, h, type VNodeChild } from 'vue'
import { openExternal } from '../composables/useShell'
import { externalUrl } from '../utils/urls'
import { parseBody, type Mark, type RichNode } from '../utils/richText'

const MAX_DEPTH = 60

const elements = new Map(
  Object.entries({
    paragraph: 'p',
    blockquote: 'blockquote',
    bulletList: 'ul',
    taskList: 'ul',
    listItem: 'li',
    tableRow: 'tr',
    tableHeader: 'th',
    tableCell: 'td',
    horizontalRule: 'hr',
    hardBreak: 'br',
  }),
)

const markElements = new Map(
  Object.entries({
    bold: 'strong',
    italic: 'em',
    code: 'code',
    strike: 's',
    underline: 'u',
    highlight: 'mark',
    subscript: 'sub',
    superscript: 'sup',
  }),
)

const objectsIn = <T>(value: unknown): T[] =>
  Array.isArray(value) ? value.filter((item) => item && typeof item === 'object') : []
const integerOr = (value: unknown, fallback: number) => (Number.isInteger(value) ? (value as number) : fallback)
const firstString = (...values: unknown[]) =>
  values.find((value): value is string => typeof value === 'string' && value !== '') ?? ''

function render(node: RichNode, depth = 0): VNodeChild {
  if (node.type === 'text') return objectsIn<Mark>(node.marks).reduce(applyMark, firstString(node.text))
  if (depth > MAX_DEPTH) return textContent(node)
  const attrs = node.attrs ?? {}
  const element = elements.get(node.type)
  const children = () => objectsIn<RichNode>(node.content).map((child) => render(child, depth + 1))
  switch (node.type) {
    case 'heading':
      // The document's title is the page's first heading.
      return h(`h${Math.min(6, Math.max(1, integerOr(attrs.level, 1)) + 1)}`, children())
    case 'orderedList':
      return h('ol', { start: integerOr(attrs.start, 1) }, children())
    case 'taskItem':
      return h('li', { class: 'task' }, [
        h('input', { type: 'checkbox', disabled: true, checked: attrs.checked === true, 'aria-label': 'Done' }),
        h('div', children()),
      ])
    case 'codeBlock':
      return h('pre', { tabindex: 0 }, h('code', children()))
    case 'table':
      return h('div', { class: 'scroll', tabindex: 0 }, h('table', h('tbody', children())))
    case 'image':
      return applyMark(`Picture: ${firstString(attrs.alt, attrs.title, attrs.src)}`, {
        type: 'link',
        attrs: { href: attrs.src },
      })
    default:
      if (element) return h(element, children())
      return node.content ? children() : firstString(attrs.label, attrs.title, node.text)
  }
}

function applyMark(inner: VNodeChild, { type, attrs }: Mark): VNodeChild {
  const url = type === 'link' && externalUrl(attrs?.href)
  if (url) return link(url, inner)
  const element = markElements.get(type)
  return element ? h(element, [inner]) : inner
}

// The window only shows Zelvik's own pages, so links open in the user's browser or mail program.
function link(url: string, inner: VNodeChild) {
  const open = (event: Event) => {
    event.preventDefault()
    void openExternal.run(url)
  }
  return h('a', { href: url, title: url, onClick: open, onAuxclick: (event) => event.preventDefault() }, [inner])
}

// Iterative, because it is called for trees that are too deep for recursion.
function textContent(node: RichNode): string {
  const texts: string[] = []
  const rest = [node]
  for (let next = rest.pop(); next; next = rest.pop()) {
    if (next.text) texts.push(firstString(next.text))
    rest.push(...objectsIn<RichNode>(next.content).reverse())
  }
  return texts.join(' ')
}

// Many documents begin by repeating their title.
function withoutTitle(tree: RichNode, title: string): RichNode {
  const [first, ...rest] = objectsIn<RichNode>(tree.content)
  return title && first?.type === 'heading' && textContent(first).trim() === title.trim()
    ? { ...tree, content: rest }
    : tree
}

export default defineComponent({
  props: { body: { type: String, required: true }, title: { type: String, default: '' } },
  setup: (props) => () => h('div', { class: 'rich-text' }, [render(withoutTitle(parseBody(props.body), props.title))]),
})
