// The container sandbox: whether runs can work in it, and its image.

import { requestBridge } from '../useBridge'
import { useTask } from '../useTask'

export interface SandboxCheck {
  id: 'daemon' | 'disk' | 'image' | 'cred'
  label: string
  status: 'pass' | 'warn' | 'fail'
  detail?: string
  /** What the user should do. */
  fixIt?: string
}

const post = <T>(path: string, options: { body?: object; signal?: AbortSignal } = {}) =>
  requestBridge<T>(`/code-agent/sandbox/${path}`, { method: 'POST', body: {}, ...options })

/** The engine provider matters for OpenCode only. */
export const checkSandbox = (cli: string, engineProvider: string, signal: AbortSignal) =>
  post<{ ok: boolean; checks: SandboxCheck[] }>('preflight', {
    body: { Cli: cli, EngineProvider: engineProvider },
    signal,
  })

interface Outcome {
  ok: boolean
  output?: string
  error?: string
}

/** Goes on while other pages are shown. */
export const imageDownload = useTask(async () => {
  const { ok, error } = await post<Outcome>('pull-image')
  if (!ok) throw new Error(error)
})

/** Starts a container and returns what it printed. */
export async function tryImage(): Promise<string> {
  const { ok, output, error } = await post<Outcome>('test-run')
  if (!ok) throw new Error(error || 'the test run printed nothing and did not end in time')
  return output!
}
