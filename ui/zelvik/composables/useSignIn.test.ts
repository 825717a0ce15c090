import { expect, test, vi } from 'vitest'
import { signIn, submitSignIn, takeSignInLink } from './useSignIn'

const requestBridge = vi.hoisted(() => vi.fn(async (_path: string, _options: { body: { api_base: string } }) => {}))
const link = vi.hoisted(() => ({ address: '' }))
vi.mock('./useShell', () => ({
  invoke: async () => `zelvik://magic-login?api_base=${encodeURIComponent(link.address)}&access_token=a`,
}))
vi.mock('./useBridge', () => ({ requestBridge, refreshInfo: async () => {}, sleep: async () => {} }))
vi.mock('./useSync', () => ({ refreshSync: async () => {}, sync: { finishedAt: 'now' } }))

test.each([
  ['https://wiki.example/api', 'https://wiki.example/api'],
  ['https://wiki.example\\@evil.example/api', 'https://wiki.example/@evil.example/api'],
])('the address of the link %j is shown and used as %s', async (address, expected) => {
  link.address = address
  await takeSignInLink()
  expect(signIn.address).toBe(expected)
  signIn.address = address // as typed
  await submitSignIn()
  expect(requestBridge.mock.lastCall![1].body.api_base).toBe(expected)
})
