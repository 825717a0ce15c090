// Why a model or a coding tool could not do its work, where the bridge tells it by a code.

import { knownError, toSentence, type UserError } from './errors'

type Explain = (tool: string) => [text: string, advice: string]

const signedOut: Explain = (tool) => [
  `You are signed out of ${tool}.`,
  'Sign in to it on the Assistants page, then try again.',
]
const overLimit: Explain = (tool) => [
  `${tool} has reached a limit of your plan.`,
  'Try again later, or choose another tool.',
]
const overloaded: Explain = (tool) => [
  `${tool} is overloaded at the moment.`,
  'Try again in a few minutes, or choose another tool.',
]

/** For a cause that other routes report by this message. */
const knownAs = (message: string): Explain => {
  const { text, advice } = knownError(message)!
  return () => [text, advice]
}

// Those that begin with "cli_" come from the routes that start a tool for each question.
const causes: Record<string, Explain> = {
  authentication_failed: signedOut,
  oauth_org_not_allowed: signedOut,
  cli_auth: signedOut,
  rate_limit: overLimit,
  billing_error: overLimit,
  cli_usage: overLimit,
  overloaded,
  cli_overloaded: overloaded,
  cli_missing: (tool) => [`${tool} was not found.`, 'Install it again on the Assistants page.'],
  model_not_found: () => ['This model is not available to you.', 'Choose another model.'],
  context_too_long: () => [
    'This text is too long for this model.',
    'Shorten it, begin a new conversation, or choose another model.',
  ],
  disk_full: knownAs('disk is full'),
  database_locked: knownAs('database is locked'),
  database_read_only: knownAs('readonly database'),
  database_damaged: knownAs('disk image is malformed'),
  local_models_disabled: () => ['Local models are switched off.', 'Allow them on the Models page.'],
  no_local_model: () => ['No on-device model is installed.', 'Install one on the Models page.'],
}

/** Undefined for a code that says nothing to the user. */
export function explainFailure(code = '', tool = 'this assistant'): UserError | undefined {
  const [text, advice] = causes[code]?.(tool) ?? []
  return text && advice ? { text: toSentence(text), advice } : undefined
}
