// A settings route of the bridge: GET reads it, PUT changes it and returns the stored value.

import { requestBridge } from './useBridge'
import { useQuery, useTask } from './useTask'

export function useSetting<T extends object>(path: string) {
  const stored = useQuery((signal) => requestBridge<T>(path, { signal }))
  const change = useTask(async (value: object) => {
    stored.data = await requestBridge<T>(path, { method: 'PUT', body: value })
    return 'Saved.'
  })
  return { stored, change }
}
