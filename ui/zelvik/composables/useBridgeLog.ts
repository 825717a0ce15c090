// The bridge's last lines since this window opened.

import { shallowReactive } from 'vue'

const KEPT = 300

export const bridgeLog = shallowReactive<string[]>([])

export function keepLogLine(line: string) {
  bridgeLog.push(line)
  if (bridgeLog.length > KEPT) bridgeLog.shift()
}
