// The health of the AI providers for chats and code.

import { watch } from 'vue'
import { requestBridge, HttpError } from './useBridge'
import { useQuery } from './useTask'
import { isLate, reasonOf } from '../utils/chat/choices'
import type { Provider } from '../utils/chat/protocol'

interface ProviderHealth {
  configured: number
  ready: number
  providers: ({ instanceId: string } & Provider['health'])[]
}

// The health route has no labels, and the route that has them needs a sign-in.
const providerNames = new Map([
  ['claude-desktop', 'Claude Code'],
  ['codex-desktop', 'Codex'],
  ['cursor-desktop', 'Cursor'],
  ['opencode-desktop', 'OpenCode'],
  ['local-desktop', 'On-device model'],
])

/** Takes no chats and no code. */
const hostedModel = 'cloud-desktop'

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

export function useProviders() {
  const health = useQuery(async (signal): Promise<ProviderHealth> => {
    try {
      const health = await requestBridge<Pick<ProviderHealth, 'providers'>>('/health/providers', { signal })
      const providers = health.providers.filter(({ instanceId }) => instanceId !== hostedModel)
      const ready = providers.filter(({ state }) => state === 'ready').length
      return { configured: providers.length, ready, providers }
    } catch (reason) {
      // 503 means that no provider is configured, which is not an error.
      if (reason instanceof HttpError && reason.status === 503) return { configured: 0, ready: 0, providers: [] }
      throw reason
    }
  })
  retryWhileLate(health, ({ providers }) => providers.map((each) => ({ health: each })))
  return health
}

const MAX_RETRIES = 10
const RETRY_MS = 2_000

/** Asks again while a tool hasn't answered in time. */
export function retryWhileLate<T>(
  query: { data?: T; refresh(): Promise<void> },
  providersOf: (data: T) => (Pick<Provider, 'health'> | undefined)[],
) {
  let retries = 0
  watch(
    () => query.data,
    (data) => {
      const late = data && providersOf(data).some((provider) => provider && isLate(provider))
      if (late && retries++ < MAX_RETRIES) setTimeout(() => query.refresh(), RETRY_MS)
    },
  )
}
