import { onMounted, onUnmounted } from 'vue'

/** Calls `refresh` on mount and whenever the window regains the focus. */
export function useRefreshOnFocus(refresh: () => void) {
  onMounted(() => {
    refresh()
    window.addEventListener('focus', refresh)
  })
  onUnmounted(() => window.removeEventListener('focus', refresh))
}
