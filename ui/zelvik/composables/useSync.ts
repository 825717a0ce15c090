// The document sync, started from the Start page or the tray.

import { requestBridge } from './useBridge'
import { useTask } from './useTask'
import { countOf } from '../utils/quantities'

interface Outcome {
  count: number
  error: string
}

// Calls the bridge directly: the first sync of a large workspace exceeds the timeout of the shell's command.
export const sync = useTask(async () => {
  const { documents, spaces } = await requestBridge<{ documents: Outcome; spaces: Outcome }>('/sync', {
    method: 'POST',
  })
  const failure = documents.error || spaces.error
  if (failure) throw new Error(failure)
  return `${countOf(documents.count, 'document')} and ${countOf(spaces.count, 'space')} are up to date.`
})
