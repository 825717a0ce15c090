import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { askBridge, bridge, callTool } from './useBridge'

const invoke = vi.fn()
const fetch = vi.fn()
const reply = (body: unknown, status = 200) =>
  new Response(typeof body === 'string' ? body : JSON.stringify(body), { status })
const gone = () => Promise.reject(new TypeError('Failed to fetch'))
const asked = (path: string) => fetch.mock.calls.filter(([address]) => address.endsWith(path)).length

// What the bridge answers, one after the other, to everything but /info.
function answers(...replies: (() => Promise<Response> | Response)[]) {
  fetch.mockImplementation((address: string) =>
    address.endsWith('/info') ? reply({ version: '1' }) : replies.shift()!(),
  )
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('window', { zelvik: { invoke } })
  vi.stubGlobal('fetch', fetch.mockReset())
  invoke.mockReset().mockResolvedValue(4711)
  bridge.port = 0
})
afterEach(() => void vi.useRealTimers())

test('a question asked while the bridge starts waits for it', async () => {
  invoke.mockRejectedValueOnce('bridge_port not yet written').mockRejectedValueOnce('bridge_port not yet written')
  answers(() => reply({ allow: true }))
  const answer = askBridge('/config/web-access')
  await vi.advanceTimersByTimeAsync(400)
  expect(asked('/config/web-access')).toBe(0)
  await vi.advanceTimersByTimeAsync(400)
  expect(await answer).toEqual({ allow: true })
  expect(fetch.mock.lastCall![0]).toBe('http://127.0.0.1:4711/config/web-access')
})

test('a bridge that goes away is found again at its new port; what only reads is asked once more', async () => {
  answers(gone, () => reply({ ok: true }))
  invoke.mockResolvedValueOnce(4711).mockResolvedValue(4712)
  expect(await askBridge('/health')).toEqual({ ok: true })
  expect(fetch.mock.lastCall![0]).toBe('http://127.0.0.1:4712/health')
})

test('what writes is never sent twice', async () => {
  answers(gone)
  await expect(callTool('zelvik_create_doc', { title: 'x' })).rejects.toThrow('went away')
  await vi.advanceTimersByTimeAsync(1000)
  expect(asked('/mcp/messages')).toBe(1)
})

test.each([
  ['save: disk full\n', 500, 'save: disk full'],
  [{ error: 'GET only' }, 405, 'GET only'],
  [{ error: { code: -32700, message: 'Parse error' } }, 400, 'Parse error'],
  ['', 502, 'the bridge answered 502'],
])('a refusal %j keeps the words of the bridge', async (body, status, message) => {
  answers(() => reply(body, status))
  await expect(askBridge('/x')).rejects.toMatchObject({ status, message })
})

test('a failed tool fails with its text, a good one gives its data', async () => {
  answers(
    () => reply({ result: { content: [{ text: 'id is required' }], isError: true } }),
    () => reply({ result: { content: [{ text: 'Spaces:' }], structuredContent: { rows: null } } }),
  )
  await expect(callTool('zelvik_read_doc')).rejects.toThrow('id is required')
  expect(await callTool('zelvik_list_spaces')).toEqual({ text: 'Spaces:', data: { rows: null } })
})
