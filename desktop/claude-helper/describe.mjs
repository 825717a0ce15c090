// What the bridge wants to know about the installed Claude Code.
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { ClaudeProcess, program } from './claude_process.mjs'

export const describe = sharing(askClaude)

// Requests at the same time share one answer. The bridge gives up after ten seconds and asks again later: on a slow
// computer it then gets the answer that came too late. One that is not "ready" can have changed by then.
export function sharing(ask, { patience = 10_000, keptFor = 30_000 } = {}) {
  let answer
  const forget = () => (answer = undefined)
  return () => {
    if (!answer) {
      const start = Date.now()
      answer = ask()
      answer.then(({ health }) => {
        if (health === 'ready' && Date.now() - start > patience) setTimeout(forget, keptFor).unref()
        else forget()
      }, forget)
    }
    return answer
  }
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
