// The health of the bridge's AI providers.

import { requestBridge, HttpError } from './useBridge'
import { useQuery } from './useTask'
import { reasonOf } from '../utils/chat/choices'

interface ProviderHealth {
  configured: number
  ready: number
  providers: { instanceId: string; state: string; message?: string }[]
}

// The health route has no labels, and the route that has them needs a sign-in.
const providerNames = new Map([
  ['claude-desktop', 'Claude Code'],
  ['codex-desktop', 'Codex'],
  ['cursor-desktop', 'Cursor'],
  ['opencode-desktop', 'OpenCode'],
  ['local-desktop', 'On-device model'],
  ['cloud-desktop', 'Hosted model'],
])

/** Why providers aren't ready: each reason with the names of the providers that it is true for. */
export function obstaclesOf({ providers }: ProviderHealth) {
  const obstacles = new Map<string, string[]>()
  for (const { instanceId, ...health } of providers) {
    if (health.state === 'ready') continue
    const reason = reasonOf(health)
    obstacles.set(reason, [...(obstacles.get(reason) ?? []), providerNames.get(instanceId) ?? instanceId])
  }
  return [...obstacles].map(([reason, names]) => ({ reason, names: names.join(', ') }))
}

export const useProviders = () =>
  useQuery(async (signal): Promise<ProviderHealth> => {
    try {
      return await requestBridge('/health/providers', { signal })
    } catch (reason) {
      // 503 means that no provider is configured, which is not an error.
      if (reason instanceof HttpError && reason.status === 503) return { configured: 0, ready: 0, providers: [] }
      throw reason
    }
  })
