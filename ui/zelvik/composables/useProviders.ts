// The AI providers that the bridge can run, and how they are.

import { askBridge, Refusal } from './useBridge'
import { useLatest } from './useTask'

interface ProviderHealth {
  configured: number
  ready: number
  providers: { instanceId: string; state: string; message?: string }[]
}

export const useProviders = () =>
  useLatest(async (signal): Promise<ProviderHealth> => {
    try {
      return await askBridge('/health/providers', { signal })
    } catch (reason) {
      // The bridge also runs without any provider, and says so with this status.
      if (reason instanceof Refusal && reason.status === 503) return { configured: 0, ready: 0, providers: [] }
      throw reason
    }
  })
