// One of the bridge's settings routes: read with GET, changed with PUT, and answered with what is stored.

import { askBridge } from './useBridge'
import { useLatest, useTask } from './useTask'

export function useSetting<T extends object>(path: string) {
  const stored = useLatest((signal) => askBridge<T>(path, { signal }))
  const change = useTask(async (value: object) => {
    stored.answer = await askBridge<T>(path, { method: 'PUT', body: value })
    return 'Saved.'
  })
  return { stored, change }
}
