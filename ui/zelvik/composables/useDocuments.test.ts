import { expect, test, vi } from 'vitest'
import { bridge, callTool } from './useBridge'
import { assertWritable } from './useDocuments'

vi.mock('./useBridge')

test.each([
  ['title is required', true, undefined],
  ['title is required', false, 'not signed in'],
  ['write tools disabled - flip write_enabled', true, 'write tools disabled'],
])('after "%s", with a sign-in: %s, writing fails with %s', async (message, has_auth, failure) => {
  vi.mocked(callTool).mockRejectedValue(new Error(message))
  bridge.info = { version: '', api_base: '', tenant_id: 0, user_id: 0, has_auth }
  if (failure) await expect(assertWritable()).rejects.toThrow(failure)
  else await assertWritable()
})
