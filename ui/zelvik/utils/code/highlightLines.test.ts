import { expect, test } from 'vitest'
import { highlightLines } from './highlightLines'

const plainText = (nodes: unknown): string =>
  (nodes as { value?: string; children?: unknown }[]).map((node) => node.value ?? plainText(node.children)).join('')

test('colours each line by itself, also within a comment of several lines', () => {
  const lines = ['/* one', '', 'two */ const x = "a"', '']
  const coloured = highlightLines(lines, 'js')!
  expect(coloured.map(plainText)).toEqual(lines)
  expect(coloured[2]![0]).toMatchObject({ type: 'element', properties: { className: ['hljs-comment'] } })
  expect(highlightLines(lines, 'klingon')).toBeUndefined()
})
