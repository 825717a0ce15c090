import { onMounted, onUnmounted } from 'vue'

/** Runs when the page appears, and again whenever the person comes back to the window. */
export function useWhenShown(refresh: () => void) {
  onMounted(() => {
    refresh()
    window.addEventListener('focus', refresh)
  })
  onUnmounted(() => window.removeEventListener('focus', refresh))
}
