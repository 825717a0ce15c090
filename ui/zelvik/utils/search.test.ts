import { expect, test } from 'vitest'
import { anyWordQuery, allWordsQuery, excerpt } from './search'

test.each([
  ['relea', '"relea" *'],
  ['release ', '"release"'],
  ['release notes: v/2', '"release" "notes:" "v/2" *'],
  ['"second tuesday" - freeze', '"second tuesday" "freeze" *'],
  ['"half a phrase', '"half a phrase" *'],
  ['größe NOT', '"größe" "NOT" *'],
  [' - " ', ''],
])('%j becomes the query %j', (input, query) => {
  expect(allWordsQuery(input)).toBe(query)
})

test('any of the words', () => {
  expect(anyWordQuery('release plan')).toBe('"release" OR "plan" *')
})

test.each([
  ['see [Releases] and [the list](x)', 'see <Releases> and the list'],
  ['...**[Release] plan**, [[releases](https://a.example/b) and `make`', '...<Release> plan, [releases and make'],
  [
    '...list](https://a.example) for **the [release]** of [a [released]](https://a.exa...',
    '...list for the <release> of a <released>',
  ],
  [
    '## Plan\n\n- [release] on _Monday_\n- see snake_case and 2 * 3 * 4',
    'Plan <release> on Monday see snake_case and 2 * 3 * 4',
  ],
  ['...| 3.1 | [Release] day |\n| --- | --- |\n| 3.2 | **none', '... 3.1 <Release> day 3.2 none'],
  ['every day.\nThe [release]', 'every day. The <release>'],
  ['', ''],
])('of %j, plain text is shown with the matches', (snippet, expected) => {
  const parts = excerpt(snippet, 'release')
  expect(parts.map(({ text, match }) => (match ? `<${text}>` : text)).join('')).toBe(expected)
})
