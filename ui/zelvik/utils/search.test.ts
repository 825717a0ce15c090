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

test('brackets in the text are not taken for matches', () => {
  expect(excerpt('see [Releases] and [the list](x)', 'release')).toEqual([
    { text: 'see ', match: false },
    { text: 'Releases', match: true },
    { text: ' and ', match: false },
    { text: '[the list]', match: false },
    { text: '(x)', match: false },
  ])
})
