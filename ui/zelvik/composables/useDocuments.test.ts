import { expect, test, vi } from 'vitest'
import { bridge, callTool } from './useBridge'
import { assertWritable, searchDocuments } from './useDocuments'

vi.mock('./useBridge')

test('a search by meaning gets what the user has written, and not the full-text query', async () => {
  vi.mocked(callTool).mockResolvedValue({ text: '', data: { rows: [] } })
  await searchDocuments('water plants', 0, 5)
  const searches = vi.mocked(callTool).mock.calls.map(([, args]) => args)
  expect(searches).toMatchObject([
    { query: '"water" "plants" *', question: 'water plants' },
    { query: '"water" OR "plants" *', question: '' },
  ])
})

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
