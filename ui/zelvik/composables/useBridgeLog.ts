// The most recent lines of the bridge's log since this window opened.

import { shallowReactive } from 'vue'

const MAX_LINES = 300

export const bridgeLog = shallowReactive<string[]>([])

export function appendLogLine(line: string) {
  bridgeLog.push(line)
  if (bridgeLog.length > MAX_LINES) bridgeLog.shift()
}
