import { HttpError, requestBridge } from '../useBridge'
import type { EngineState } from '../useModels'
import { isLocal, withChatModels, type LocalModels } from '../../utils/chat/choices'
import type { Provider } from '../../utils/chat/protocol'

export interface ChatProviders {
  generation: 'runtime' | 'legacy' | 'signed-out'
  providers: Provider[]
}

/** What new chats begin with. Empty fields leave the choice open. */
export const loadPreferredBackend = (signal: AbortSignal) =>
  requestBridge<{ provider: string; model: string }>('/config/preferred-backend', { signal })

const legacyProvider: Provider = {
  id: 'local-desktop',
  label: 'On-device model',
  transport: 'local-model',
  capabilities: { textOutput: true, interrupt: true },
  health: { state: 'ready' },
}

/** The providers that can chat. A bridge without the runtime's routes runs the legacy generation. */
export async function loadChatProviders(signal: AbortSignal): Promise<ChatProviders> {
  const { generation, providers } = await listProviders(signal)
  const local = providers.some(isLocal) ? await loadLocalModels(signal) : undefined
  return {
    generation,
    providers: providers
      .filter(({ capabilities, health }) => capabilities.textOutput || health.state !== 'ready')
      .map((provider) => (local && isLocal(provider) ? withChatModels(provider, local) : provider)),
  }
}

async function listProviders(signal: AbortSignal): Promise<ChatProviders> {
  try {
    return { generation: 'runtime', providers: await requestBridge('/ai-runtime/provider-instance/', { signal }) }
  } catch (reason) {
    const status = reason instanceof HttpError && reason.status
    if (status === 404) return { generation: 'legacy', providers: [legacyProvider] }
    if (status === 401) return { generation: 'signed-out', providers: [] }
    throw reason
  }
}

async function loadLocalModels(signal: AbortSignal): Promise<LocalModels> {
  const [{ enabled }, { model }, { models }, engine] = await Promise.all([
    requestBridge<{ enabled: boolean }>('/local-models/enabled', { signal }),
    requestBridge<{ model: string }>('/local-models/preferred', { signal }),
    requestBridge<{ models: LocalModels['installed'] | null }>('/local-models/installed', { signal }),
    requestBridge<EngineState>('/local-models/probe', { signal }),
  ])
  const serverMissing = engine.missing_programs?.includes('llama-server')
  return { enabled, preferred: model, serverMissing, installed: models ?? [] }
}
