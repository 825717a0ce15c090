// The bridge on this computer: whether it is there, and its loopback API. A question asked while the bridge
// starts waits for it, so no page needs to look first.

import { reactive } from 'vue'
import { invoke } from './useShell'

interface BridgeInfo {
  version: string
  api_base: string
  tenant_id: number
  has_auth: boolean
}

interface Question {
  method?: 'GET' | 'POST' | 'PUT'
  body?: object
  signal?: AbortSignal
  /** Asked once more when the bridge goes away in the middle. Never set it for something that writes. */
  repeatable?: boolean
}

interface ToolReply {
  result?: { content: { text: string }[]; structuredContent?: unknown; _meta?: unknown; isError?: boolean }
  error?: { message: string }
}

/** A route's refusal in the bridge's own words. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message)
  }
}

const SLOW_START = 10_000
export const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))

export const bridge = reactive({
  /** 0 while no bridge answers. */
  port: 0,
  info: undefined as BridgeInfo | undefined,
  /** Why a bridge that should be there by now isn't. */
  delay: '',
})

let search: Promise<void> | undefined

/** Resolves once the bridge answers, however long its start takes. */
export function bridgeReady(): Promise<void> {
  if (bridge.port) return Promise.resolve()
  return (search ??= findBridge().finally(() => (search = undefined)))
}

export function bridgeLost() {
  bridge.port = 0
  void bridgeReady()
}

async function findBridge() {
  const began = Date.now()
  for (;;) {
    try {
      const port = await invoke<number>('bridge_get_port')
      const reply = await fetch(`http://127.0.0.1:${port}/info`)
      bridge.info = await reply.json()
      bridge.delay = ''
      bridge.port = port
      return
    } catch (reason) {
      if (!window.zelvik || Date.now() - began > SLOW_START) bridge.delay = (reason as Error).message
    }
    await pause(300)
  }
}

export async function askBridge<T>(path: string, question: Question = {}): Promise<T> {
  const { method = 'GET', body, signal, repeatable = method === 'GET' } = question
  await bridgeReady()
  signal?.throwIfAborted()
  let reply: Response
  try {
    reply = await fetch(`http://127.0.0.1:${bridge.port}${path}`, {
      method,
      signal,
      headers: body && { 'Content-Type': 'application/json' },
      body: body && JSON.stringify(body),
    })
  } catch (reason) {
    signal?.throwIfAborted()
    bridgeLost()
    if (!repeatable) throw new Error('the bridge went away before it answered')
    return askBridge(path, { ...question, repeatable: false })
  }
  if (reply.ok) return reply.json()
  throw new Refusal(reply.status, wordsOf(await reply.text()) || `the bridge answered ${reply.status}`)
}

// Some routes refuse in JSON, others in plain text.
function wordsOf(text: string): string {
  try {
    const { error } = JSON.parse(text)
    return error?.message ?? error ?? ''
  } catch {
    return text.trim()
  }
}

export const refreshInfo = async () => void (bridge.info = await askBridge<BridgeInfo>('/info'))

let lastCall = 0

/** Runs one of the tools that assistants use. `data` is the result for programs, `text` the one for readers. */
export async function callTool<T>(
  name: string,
  args: object = {},
  options: Pick<Question, 'signal' | 'repeatable'> = {},
): Promise<{ text: string; data: T }> {
  const call = { jsonrpc: '2.0', id: ++lastCall, method: 'tools/call', params: { name, arguments: args } }
  const { result, error } = await askBridge<ToolReply>('/mcp/messages', { ...options, method: 'POST', body: call })
  const text = result?.content[0]?.text ?? ''
  if (!result || result.isError) throw new Error(error?.message ?? text)
  return { text, data: (result.structuredContent ?? result._meta) as T }
}
