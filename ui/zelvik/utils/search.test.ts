import { expect, test } from 'vitest'
import { anyWord, everyWord, excerpt } from './search'

test.each([
  ['relea', '"relea" *'],
  ['release ', '"release"'],
  ['release notes: v/2', '"release" "notes:" "v/2" *'],
  ['"second tuesday" - freeze', '"second tuesday" "freeze" *'],
  ['"half a phrase', '"half a phrase" *'],
  ['größe NOT', '"größe" "NOT" *'],
  [' - " ', ''],
])('%j asks for %j', (typed, query) => {
  expect(everyWord(typed)).toBe(query)
})

test('any of the words', () => {
  expect(anyWord('release plan')).toBe('"release" OR "plan" *')
})

test('matches are told from brackets that belong to the text', () => {
  expect(excerpt('see [Releases] and [the list](x)', 'release')).toEqual([
    { text: 'see ', match: false },
    { text: 'Releases', match: true },
    { text: ' and ', match: false },
    { text: '[the list]', match: false },
    { text: '(x)', match: false },
  ])
})
