// How the state of a coding tool is shown.

import type { CodingTool } from '../composables/useCodingTools'

interface ToolState {
  tone: 'good' | 'busy' | 'bad' | 'off'
  text: string
  advice?: string
}

/** The tool itself is ready, but the provider that runs it isn't: it was installed later, or its process has ended. */
export const needsRestart = ({ health, provider }: CodingTool) =>
  health === 'ready' && provider !== undefined && provider.health.state !== 'ready'

export function toolState(tool: CodingTool): ToolState {
  if (!tool.installed) return { tone: 'off', text: 'Not found' }
  if (!tool.signed_in) return { tone: 'busy', text: 'Signed out' }
  if (tool.health === 'degraded')
    return {
      tone: 'busy',
      text: 'Not checked',
      advice: 'The settings name this program, so Zelvik runs no chats on it. Remove its path there to use it.',
    }
  if (needsRestart(tool)) return { tone: 'busy', text: 'Not connected', advice: tool.provider!.health.message }
  return { tone: 'good', text: 'Ready' }
}
