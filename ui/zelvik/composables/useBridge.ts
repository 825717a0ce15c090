// The bridge's connection state and HTTP API. Requests wait until the bridge has started, so pages don't need to check
// first.

import { reactive } from 'vue'
import { invoke } from './useShell'
import { explainFailure } from '../utils/failures'

interface BridgeInfo {
  version: string
  api_base: string
  tenant_id: number
  user_id: number
  has_auth: boolean
}

interface RequestOptions {
  method?: 'GET' | 'POST' | 'PUT' | 'DELETE'
  body?: object
  signal?: AbortSignal
  /** Retry once if the connection fails. Never set it for a request that writes. */
  retry?: boolean
}

interface ToolResponse {
  result?: { content: { text: string }[]; structuredContent?: unknown; _meta?: unknown; isError?: boolean }
  error?: { message: string }
}

/** An error response, with the bridge's message. */
export class HttpError extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message)
  }
}

const SLOW_START_MS = 10_000
export const sleep = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))

export const bridge = reactive({
  /** 0 while the bridge is unreachable. */
  port: 0,
  info: undefined as BridgeInfo | undefined,
  /** The last connection error, once startup has taken too long. */
  startupError: '',
})

let connecting: Promise<void> | undefined

/** Resolves once the bridge responds. There is no timeout. */
export function bridgeReady(): Promise<void> {
  if (bridge.port) return Promise.resolve()
  return (connecting ??= connect().finally(() => (connecting = undefined)))
}

export function reconnectBridge() {
  bridge.port = 0
  void bridgeReady()
}

async function connect() {
  const startedAt = Date.now()
  for (;;) {
    try {
      const port = await invoke<number>('bridge_get_port')
      bridge.info = await readInfo(async (path) => (await fetch(`http://127.0.0.1:${port}${path}`)).json())
      bridge.startupError = ''
      bridge.port = port
      return
    } catch (reason) {
      if (!window.zelvik || Date.now() - startedAt > SLOW_START_MS) bridge.startupError = (reason as Error).message
    }
    await sleep(300)
  }
}

export async function requestBridge<T>(path: string, options: RequestOptions = {}): Promise<T> {
  return (await fetchBridge(path, options)).json()
}

/** For responses that are not JSON, such as event streams (see readEventStream). Throws unless the status is 2xx. */
export async function fetchBridge(path: string, options: RequestOptions = {}): Promise<Response> {
  const { method = 'GET', body, signal, retry = method === 'GET' } = options
  await bridgeReady()
  signal?.throwIfAborted()
  let response: Response
  try {
    response = await fetch(`http://127.0.0.1:${bridge.port}${path}`, {
      method,
      signal,
      headers: body && { 'Content-Type': 'application/json' },
      body: body && JSON.stringify(body),
    })
  } catch (reason) {
    signal?.throwIfAborted()
    reconnectBridge()
    if (!retry) throw new Error('the bridge went away before it answered')
    return fetchBridge(path, { ...options, retry: false })
  }
  if (response.ok) return response
  throw new HttpError(
    response.status,
    errorMessageOf(await response.text()) || `the bridge answered ${response.status}`,
  )
}

// Some routes report errors as JSON, others as plain text. The code says more than a fixed message.
function errorMessageOf(text: string): string {
  try {
    const { error, Code } = JSON.parse(text)
    const cause = explainFailure(Code)
    return cause ? `${cause.text} ${cause.advice}` : (error?.message ?? error ?? '')
  } catch {
    return text.trim()
  }
}

/** Under this name the pages keep what belongs to one user. The service may move, so its address doesn't count. */
export const accountOf = ({ tenant_id, user_id }: BridgeInfo) => `${tenant_id}:${user_id}`

// Only the second one knows the user.
const readInfo = async (read: (path: string) => Promise<BridgeInfo>) => ({
  ...(await read('/info')),
  ...(await read('/account')),
})

export const refreshInfo = async () => void (bridge.info = await readInfo(requestBridge<BridgeInfo>))

let lastCallId = 0

/** Calls an MCP tool. `data` is its structured result, `text` its human-readable one. */
export async function callTool<T>(
  name: string,
  args: object = {},
  options: Pick<RequestOptions, 'signal' | 'retry'> = {},
): Promise<{ text: string; data: T }> {
  const call = { jsonrpc: '2.0', id: ++lastCallId, method: 'tools/call', params: { name, arguments: args } }
  const { result, error } = await requestBridge<ToolResponse>('/mcp/messages', {
    ...options,
    method: 'POST',
    body: call,
  })
  const text = result?.content[0]?.text ?? ''
  if (!result || result.isError) throw new Error(error?.message ?? text)
  return { text, data: (result.structuredContent ?? result._meta) as T }
}
