// Fetching the newest documents from the service, started from the Start page or the tray.

import { askBridge } from './useBridge'
import { useTask } from './useTask'

interface Outcome {
  count: number
  error: string
}

const counted = (count: number, thing: string) => `${count.toLocaleString('en')} ${thing}${count === 1 ? '' : 's'}`

// Asked of the bridge itself: a first sync of a large workspace takes longer than the shell's own command waits.
export const sync = useTask(async () => {
  const { documents, spaces } = await askBridge<{ documents: Outcome; spaces: Outcome }>('/sync', { method: 'POST' })
  const failure = documents.error || spaces.error
  if (failure) throw new Error(failure)
  return `${counted(documents.count, 'document')} and ${counted(spaces.count, 'space')} are up to date.`
})
