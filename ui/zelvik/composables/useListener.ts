import { onMounted, onUnmounted } from 'vue'
import { listen } from './useShell'

/** Subscribes to a shell event while the component is mounted. */
export function useListener<T>(event: string, handler: (payload: T) => void) {
  let stop = () => {}
  onMounted(() => (stop = listen(event, handler)))
  onUnmounted(() => stop())
}
