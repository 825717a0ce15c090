// The health of the bridge's AI providers.

import { requestBridge, HttpError } from './useBridge'
import { useQuery } from './useTask'

interface ProviderHealth {
  configured: number
  ready: number
  providers: { instanceId: string; state: string; message?: string }[]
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
