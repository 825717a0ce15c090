import { onMounted, onUnmounted } from 'vue'
import { listen } from './useShell'

/** Hears an event of the shell for as long as the component is shown. */
export function useListener<T>(event: string, handler: (payload: T) => void) {
  let stop = () => {}
  onMounted(() => (stop = listen(event, handler)))
  onUnmounted(() => stop())
}
