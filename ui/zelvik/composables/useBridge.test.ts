import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { requestBridge, bridge, callTool } from './useBridge'

const invoke = vi.fn()
const fetch = vi.fn()
const reply = (body: unknown, status = 200) =>
  new Response(typeof body === 'string' ? body : JSON.stringify(body), { status })
const networkError = () => Promise.reject(new TypeError('Failed to fetch'))
const requestCount = (path: string) => fetch.mock.calls.filter(([url]) => url.endsWith(path)).length

// Queues the bridge's responses to every request except those for its state.
function respondWith(...replies: (() => Promise<Response> | Response)[]) {
  fetch.mockImplementation((url: string) =>
    /\/(info|account)$/.test(url) ? reply({ version: '1' }) : replies.shift()!(),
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

test('a request waits until the bridge has started', async () => {
  invoke.mockRejectedValueOnce('bridge_port not yet written').mockRejectedValueOnce('bridge_port not yet written')
  respondWith(() => reply({ allow: true }))
  const response = requestBridge('/config/web-access')
  await vi.advanceTimersByTimeAsync(400)
  expect(requestCount('/config/web-access')).toBe(0)
  await vi.advanceTimersByTimeAsync(400)
  expect(await response).toEqual({ allow: true })
  expect(fetch.mock.lastCall![0]).toBe('http://127.0.0.1:4711/config/web-access')
})

test('a read is retried on the new port after the bridge restarts', async () => {
  respondWith(networkError, () => reply({ ok: true }))
  invoke.mockResolvedValueOnce(4711).mockResolvedValue(4712)
  expect(await requestBridge('/health')).toEqual({ ok: true })
  expect(fetch.mock.lastCall![0]).toBe('http://127.0.0.1:4712/health')
})

test('a write is never retried', async () => {
  respondWith(networkError)
  await expect(callTool('zelvik_create_doc', { title: 'x' })).rejects.toThrow('went away')
  await vi.advanceTimersByTimeAsync(1000)
  expect(requestCount('/mcp/messages')).toBe(1)
})

test.each<[unknown, number, unknown]>([
  ['save: disk full\n', 500, 'save: disk full'],
  [{ error: 'GET only' }, 405, 'GET only'],
  [{ error: { code: -32700, message: 'Parse error' } }, 400, 'Parse error'],
  [{ error: 'not completed', Code: 'segment_transition_required' }, 409, 'not completed'],
  [{ error: 'not completed', Code: 'database_locked' }, 503, expect.stringContaining('then try again')],
  ['', 502, 'the bridge answered 502'],
])('the error response %j keeps its message', async (body, status, message) => {
  respondWith(() => reply(body, status))
  await expect(requestBridge('/x')).rejects.toMatchObject({ status, message })
})

test('a tool error throws its text, a success returns its data', async () => {
  respondWith(
    () => reply({ result: { content: [{ text: 'id is required' }], isError: true } }),
    () => reply({ result: { content: [{ text: 'Spaces:' }], structuredContent: { rows: null } } }),
  )
  await expect(callTool('zelvik_read_doc')).rejects.toThrow('id is required')
  expect(await callTool('zelvik_list_spaces')).toEqual({ text: 'Spaces:', data: { rows: null } })
})
