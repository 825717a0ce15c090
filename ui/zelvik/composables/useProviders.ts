// The health of the bridge's AI providers.

import { requestBridge, HttpError } from './useBridge'
import { useQuery } from './useTask'

interface ProviderHealth {
  configured: number
  ready: number
  providers: { instanceId: string; state: string; message?: string }[]
}

// The health route has no labels, and the route that has them needs a sign-in.
const providerNames = new Map([
  ['local-desktop', 'On-device model'],
  ['cloud-desktop', 'Hosted model'],
])

export const providerName = (instanceId: string) => providerNames.get(instanceId) ?? instanceId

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
