import { expect, test } from 'vitest'
import { failureOf } from './display'

// The bridge sends a code, and in the legacy chat a message.
test.each([
  ['context_too_long', 'This text is too long for this model.'],
  ['This text is too long for this model. Shorten it, or …', 'This text is too long for this model.'],
  ['provider_error', 'The model could not finish this answer.'],
])('the error %j is explained', (error, text) => {
  expect(failureOf({ id: '1', input: 'Hi', state: 'failed', parts: [], error }).text).toBe(text)
})
