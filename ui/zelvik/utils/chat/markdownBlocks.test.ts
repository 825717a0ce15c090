import { expect, test } from 'vitest'
import { growingMarkdown } from './markdownBlocks'
import { parseBody } from '../richText'

const answer = [
  '# Title\r\n\r\nOne\nline\n\nSetext\n---',
  '1. a\n\n2. b\n   - c\n\n   more\n\n3. d',
  '```js\nlet a\n\n\nlet b\n```\ntext\n|A|B|\n|-|-|\n|1|2|',
  '> quote\nlazy\n\n    indented\n\n\tcode\n\n<div>\nx\n</div>\n\n***\nThe **end**.',
].join('\n\n')

test('at every length, growing text gives the blocks of a full parse', () => {
  const parse = growingMarkdown()
  for (let length = 0; length <= answer.length; ++length) {
    const text = answer.slice(0, length)
    expect(parse(text), text).toEqual(parseBody(text).content)
  }
  expect(parse('Replaced')).toEqual(parseBody('Replaced').content)
})

test('finished blocks keep their identity', () => {
  const parse = growingMarkdown()
  const before = parse(answer)
  const after = parse(`${answer} More.`)
  expect(after.filter((node) => !before.includes(node)).length).toBeLessThanOrEqual(3)
})
