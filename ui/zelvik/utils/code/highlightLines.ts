// Syntax colouring line by line. Import this module only when a diff is shown, like the colouring itself.

import { highlight, type Highlighted } from '../chat/highlight'

/** The coloured lines; undefined for an unknown language. */
export function highlightLines(lines: string[], language: string): Highlighted[] | undefined {
  const nodes = highlight(lines.join('\n'), language)
  return nodes && splitLines(nodes)
}

/** An element that spans several lines is repeated in each of them. */
export function splitLines(nodes: Highlighted): Highlighted[] {
  const lines: Highlighted[] = [[]]
  for (const node of nodes) {
    const pieces: Highlighted[] =
      node.type === 'element'
        ? splitLines(node.children as Highlighted).map((children) => [{ ...node, children } as Highlighted[number]])
        : node.type === 'text'
          ? node.value.split('\n').map((value) => (value ? [{ ...node, value }] : []))
          : [[]]
    lines.at(-1)!.push(...pieces[0]!)
    lines.push(...pieces.slice(1))
  }
  return lines
}
