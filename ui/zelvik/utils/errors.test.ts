import { expect, test } from 'vitest'
import { adviceOn, describeError } from './errors'

test.each([
  ['fetch docs: Could not resolve host: wiki.example', 'The Zelvik service cannot be reached.'],
  ['fetch doc 7: Could not resolve host: wiki.example', 'The Zelvik service cannot be reached.'],
  ["fetch docs: Failed to connect to localhost port 9090 after 0 ms: Couldn't connect to server", 'cannot be reached'],
  ['fetch docs: Empty reply from server', 'The Zelvik service cannot be reached.'],
  ['create doc: Recv failure: Connection reset by peer', 'The Zelvik service cannot be reached.'],
  ['fetch docs: unauthorised - access token may be expired', 'The service refused your sign-in.'],
  ['fetch docs: HTTP 404: <!DOCTYPE html><html>', 'did not come from a Zelvik service.'],
  ['fetch docs: invalid character "<" at byte 0: expected a value', 'did not come from a Zelvik service.'],
  ['parse create response: invalid character "<" at byte 0: expected a value', 'did not come from a Zelvik service.'],
  ['fetch docs: SSL certificate problem: self-signed certificate', 'The certificate of this service is not trusted.'],
  ['open diagnostics folder: no program here opens it', 'This folder could not be opened.'],
  ['fetch docs: HTTP 502: ', 'The Zelvik service has a problem.'],
  ['fetch https://zelvik.example/manifest.json: Could not resolve host: zelvik.example', 'The catalogue of models'],
  ['manifest https://zelvik.example/manifest.json: status 404', 'The catalogue of models cannot be loaded.'],
  ['repository default-branch refresh timed out; check the connection', 'The repository could not be fetched.'],
  ["exit status 128 (HEAD\nfatal: ambiguous argument 'HEAD': unknown revision)", 'This project has no commits yet.'],
  [
    'fingerprint read-only lifecycle workspace: read workspace HEAD: exit status 128',
    'This project has no commits yet.',
  ],
  [
    'fingerprint read-only lifecycle workspace: workspace path "lib/" is not a regular file',
    'Another git repository lies in this project',
  ],
  ['audio stream open failed: Access denied', 'The recording could not start.'],
  ['audio stream stopped unexpectedly', 'The recording stopped unexpectedly.'],
  [
    'audio upload failed: the connection is closed',
    'The recording stopped, because the bridge does not take its sound any more.',
  ],
  ['the sandbox is already running 2 task(s); wait for one to finish or raise the limit in settings', 'busy'],
  ['read-only lifecycle runtime changed the workspace', 'Files in the project changed'],
  [
    'no ready lifecycle runtime satisfies the resolved executor: Claude Code is not ready: Claude authentication is required',
    'The assistant that was chosen is not ready.',
  ],
  ['Claude is temporarily overloaded', 'The assistant is overloaded at the moment.'],
  ['search: database disk image is malformed', "Zelvik's database is damaged."],
  ['Zelvik returned an invalid desktop AI authorization grant', "isn't valid on this computer"],
  ['workspace not found: /home/ada/garden', 'This folder is not there any more.'],
])('explains "%s"', (message, text) => {
  expect(describeError(new Error(message)).text).toContain(text)
})

test('shows an unknown message as a sentence, with general advice unless it has its own', () => {
  expect(describeError('the disk is on fire')).toMatchObject({
    text: 'The disk is on fire.',
    advice: expect.stringContaining('Try again'),
  })
  expect(describeError('Two answers are being written. Wait for one.')).toEqual({
    text: 'Two answers are being written. Wait for one.',
    advice: '',
  })
})

test('advice does not send people to the page that they are on', () => {
  const { advice } = describeError('fetch docs: unauthorised - access token may be expired')
  expect(adviceOn('/documents', advice)).toBe('Sign in on the Start page with a new token or a new link.')
  expect(adviceOn('/', advice)).toBe('Sign in with a new token or a new link.')
  expect(adviceOn('/assistants', describeError('codex CLI not found on PATH').advice)).toBe('Install it.')
})
