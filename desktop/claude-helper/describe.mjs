// What the bridge wants to know about the installed Claude Code.
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { ClaudeProcess, program } from './claude_process.mjs'

let running // several bridges' requests share one process

export function describe() {
  running ??= askClaude().finally(() => (running = undefined))
  return running
}

async function askClaude() {
  const claude = new ClaudeProcess({})
  try {
    const [{ models = [], account = {} }, version] = await Promise.all([
      claude.request({ subtype: 'initialize' }),
      readVersion(),
    ])
    return {
      version,
      protocolVersion: '1',
      health: isSignedOut(account) ? 'authentication-required' : 'ready',
      models: models.map(({ value, displayName, supportedEffortLevels: reasoningEfforts }) => ({
        id: value,
        label: displayName,
        reasoningEfforts,
      })),
    }
  } finally {
    claude.end()
  }
}

// With an API key the token source is "none" too. A cloud platform's account has neither.
function isSignedOut({ tokenSource, apiKeySource, apiProvider = 'firstParty' }) {
  return apiProvider === 'firstParty' && tokenSource === 'none' && (apiKeySource ?? 'none') === 'none'
}

async function readVersion() {
  const { stdout } = await promisify(execFile)(program(), ['--version'], { timeout: 10_000 })
  return stdout.trim().split(' ')[0] // "2.1.224 (Claude Code)"
}
