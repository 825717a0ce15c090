// Syntax colouring. The grammars are large, so import this module only when a code block is shown.

import { common, createLowlight } from 'lowlight'
import { h, type VNodeChild } from 'vue'

const lowlight = createLowlight(common)

export type Highlighted = ReturnType<typeof lowlight.highlight>['children']

/** Undefined for an unknown language. */
export const highlight = (code: string, language: string): Highlighted | undefined =>
  lowlight.registered(language) ? lowlight.highlight(language, code).children : undefined

export const renderHighlighted = (nodes: Highlighted): VNodeChild[] =>
  nodes.map((node) => {
    if (node.type === 'element')
      return h('span', { class: node.properties.className }, renderHighlighted(node.children))
    return node.type === 'text' ? node.value : ''
  })
