// The pages recognise errors of the bridge and the shell by their text. Whoever changes such a text learns it here.

import { readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { messageReasons } from './chat/choices'
import { modelFailurePattern, toolFailurePattern } from './code/runs'
import { knownErrors, noOriginPattern } from './errors'

const root = `${import.meta.dirname}/../../..`

/** What the programs say: the texts in their sources, one a line. Some errors come from the pages' own requests. */
const texts = ['base', 'cmd', 'desktop/src', 'lib', 'net', 'platform', 'services', 'ui/zelvik/composables']
  .flatMap((folder) => readdirSync(`${root}/${folder}`, { recursive: true }).map((name) => `${root}/${folder}/${name}`))
  .filter((path) => /(?<!test_.*|_test|\.test)\.(cpp|h|ts)$/.test(path))
  .flatMap((path) => {
    const code = readFileSync(path, 'utf8').replace(/(^|\s)\/\/.*/g, '')
    return code.replace(/"\s*\n\s*"/g, '').match(/"(\\.|[^"\\\n])*"|'[^'\n]{3,}'/g) ?? []
  })
  .join('\n')
  .toLowerCase()

/** Said by git, libcurl, SQLite and the operating system. */
const wordsOfOthers = [
  "ambiguous argument 'head'",
  'connect to server',
  'connection refused',
  'connection reset',
  'database is locked',
  'disk image is malformed',
  'disk is full',
  'empty reply',
  'file is not a database',
  'malformed database schema',
  'no space left on device',
  'readonly database',
  'resolve host',
  'unable to open database',
]

const GAP = '\n'

/** What a pattern matches: each alternative as a text, with gaps for what isn't fixed. */
function alternativesOf(pattern: string): string[] {
  const tokens = pattern.match(/\\.|\[[^\]]*\]|[^]/g)!
  const readAlternatives = (): string[] => {
    const all: string[] = []
    let current = ['']
    for (let token = tokens.shift(); token && token !== ')'; token = tokens.shift()) {
      if (token === '|') {
        all.push(...current)
        current = ['']
        continue
      }
      const isGap = /^(\\[a-z]|\[.*|[.^$])$/.test(token)
      let next = token === '(' ? readAlternatives() : [isGap ? GAP : token.replace(/^\\/, '')]
      while (/^[?*+]$/.test(tokens[0] ?? '')) [next] = [[GAP], tokens.shift()]
      current = current.flatMap((text) => next.map((more) => text + more))
    }
    return [...all, ...current]
  }
  return readAlternatives()
}

const longestPart = (alternative: string) =>
  alternative.split(GAP).reduce((longest, part) => (part.length > longest.length ? part : longest))

/** An error's text grows on its way up: "import: stat". Numbers and addresses are filled in. */
const isSaid = (text: string) =>
  text
    .split(/: ?/)
    .every((part) => texts.includes(part) || texts.includes(part.replace(/\d+/, '{}').replace(/http$/, '')))

const patterns = [...knownErrors, ...messageReasons]
  .map(([pattern]) => pattern)
  .concat(toolFailurePattern, modelFailurePattern, noOriginPattern)

test.each(patterns.map(({ source }) => source))('the programs still say /%s/', (source) => {
  const missing = alternativesOf(source)
    .map((alternative) => longestPart(alternative).toLowerCase())
    .filter((text) => !wordsOfOthers.includes(text) && !isSaid(text))
  expect(missing).toEqual([])
})
