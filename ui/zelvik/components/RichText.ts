// Shows a document's body. Only the pieces named here become elements; whatever else the tree holds is shown as the
// text inside it.

import { defineComponent, h, type VNodeChild } from 'vue'
import { openOutside } from '../composables/useShell'
import { outsideAddress } from '../utils/address'
import { parseBody, type Mark, type RichNode } from '../utils/richText'

const DEEPEST = 60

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

const list = <T>(value: unknown): T[] =>
  Array.isArray(value) ? value.filter((item) => item && typeof item === 'object') : []
const number = (value: unknown, otherwise: number) => (Number.isInteger(value) ? (value as number) : otherwise)
const words = (...values: unknown[]) =>
  values.find((value): value is string => typeof value === 'string' && value !== '') ?? ''

function show(node: RichNode, depth = 0): VNodeChild {
  if (node.type === 'text') return list<Mark>(node.marks).reduce(marked, words(node.text))
  if (depth > DEEPEST) return textIn(node)
  const attrs = node.attrs ?? {}
  const element = elements.get(node.type)
  const children = () => list<RichNode>(node.content).map((child) => show(child, depth + 1))
  switch (node.type) {
    case 'heading':
      // The document's title is the page's first heading.
      return h(`h${Math.min(6, Math.max(1, number(attrs.level, 1)) + 1)}`, children())
    case 'orderedList':
      return h('ol', { start: number(attrs.start, 1) }, children())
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
      return marked(`Picture: ${words(attrs.alt, attrs.title, attrs.src)}`, {
        type: 'link',
        attrs: { href: attrs.src },
      })
    default:
      if (element) return h(element, children())
      return node.content ? children() : words(attrs.label, attrs.title, node.text)
  }
}

function marked(inner: VNodeChild, { type, attrs }: Mark): VNodeChild {
  const address = type === 'link' && outsideAddress(attrs?.href)
  if (address) return link(address, inner)
  const element = markElements.get(type)
  return element ? h(element, [inner]) : inner
}

// The window shows Zelvik's own pages only, so a link opens in the person's browser or mail program.
function link(address: string, inner: VNodeChild) {
  const open = (event: Event) => {
    event.preventDefault()
    void openOutside.run(address)
  }
  return h('a', { href: address, title: address, onClick: open, onAuxclick: (event) => event.preventDefault() }, [
    inner,
  ])
}

// Without recursion, since it serves trees that are too deep for it.
function textIn(node: RichNode): string {
  const texts: string[] = []
  const rest = [node]
  for (let next = rest.pop(); next; next = rest.pop()) {
    if (next.text) texts.push(words(next.text))
    rest.push(...list<RichNode>(next.content).reverse())
  }
  return texts.join(' ')
}

// Many documents begin by repeating their title.
function withoutTitle(tree: RichNode, title: string): RichNode {
  const [first, ...rest] = list<RichNode>(tree.content)
  return title && first?.type === 'heading' && textIn(first).trim() === title.trim() ? { ...tree, content: rest } : tree
}

export default defineComponent({
  props: { body: { type: String, required: true }, title: { type: String, default: '' } },
  setup: (props) => () => h('div', { class: 'rich-text' }, [show(withoutTitle(parseBody(props.body), props.title))]),
})
