// Renders an answer, also while it streams. Code is coloured and can be copied; links to documents open in the window.

import { defineComponent, h, type PropType } from 'vue'
import { RouterLink } from 'vue-router'
import CodeBlock from './CodeBlock.vue'
import { renderNode, type Renderers } from '../RichText'
import { growingMarkdown } from '../../utils/chat/markdownBlocks'
import type { RichNode } from '../../utils/richText'

const renderers: Renderers = {
  codeBlock: (code, language) => h(CodeBlock, { code, language }),
  localLink(href, inner) {
    const doc = href.match(/^\/documents\/(\d+)$/)?.[1]
    return doc ? h(RouterLink, { to: { path: '/documents', query: { doc } } }, () => inner) : inner
  },
}

// A component of its own, so that Vue skips the blocks that have not changed.
const Block = defineComponent({
  props: { node: { type: Object as PropType<RichNode>, required: true } },
  setup: (props) => () => renderNode(props.node, renderers),
})

export default defineComponent({
  props: { text: { type: String, required: true }, streaming: Boolean },
  setup(props) {
    const parseGrowing = growingMarkdown()
    return () => {
      // The finished text is parsed as a whole, because a link may refer to a definition in another block.
      const parse = props.streaming ? parseGrowing : growingMarkdown()
      const blocks = parse(props.text).map((node) => h(Block, { node }))
      return h('div', { class: 'rich-text' }, blocks)
    }
  },
})
