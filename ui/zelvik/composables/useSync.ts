// The document sync, started from the Start page or the tray.

import { requestBridge } from './useBridge'
import { useTask } from './useTask'

interface Outcome {
  count: number
  error: string
}

const pluralize = (count: number, noun: string) => `${count.toLocaleString('en')} ${noun}${count === 1 ? '' : 's'}`

// Calls the bridge directly: the first sync of a large workspace exceeds the timeout of the shell's command.
export const sync = useTask(async () => {
  const { documents, spaces } = await requestBridge<{ documents: Outcome; spaces: Outcome }>('/sync', {
    method: 'POST',
  })
  const failure = documents.error || spaces.error
  if (failure) throw new Error(failure)
  return `${pluralize(documents.count, 'document')} and ${pluralize(spaces.count, 'space')} are up to date.`
})
