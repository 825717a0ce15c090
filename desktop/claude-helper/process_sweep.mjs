// Ends what Claude Code leaves behind: the commands that it runs are in sessions of their own.
import { readdirSync, readFileSync } from 'node:fs'

// Kills every process that has this entry ("NAME=value") in its environment.
export function killMarkedProcesses(entry) {
  // A process may start another one while we look.
  for (let round = 0; round < 10; round++) {
    const marked = processIds().filter((id) => environmentOf(id).includes(entry))
    if (!marked.length) return
    for (const id of marked) kill(id)
  }
}

function processIds() {
  try {
    return readdirSync('/proc').filter((name) => /^\d+$/.test(name))
  } catch {
    return []
  }
}

function environmentOf(id) {
  try {
    return readFileSync(`/proc/${id}/environ`, 'utf8').split('\0')
  } catch {
    return [] // another user's, or already gone
  }
}

function kill(id) {
  try {
    process.kill(Number(id), 'SIGKILL')
  } catch {
    // already gone
  }
}
