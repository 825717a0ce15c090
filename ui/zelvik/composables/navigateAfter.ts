import type { RouteLocationRaw } from 'vue-router'

/** Goes to the place that the work returns, unless the user has gone elsewhere in the meantime. */
export async function navigateAfter(work: () => Promise<RouteLocationRaw>, options?: { replace: boolean }) {
  const { currentRoute } = useRouter()
  const { fullPath } = currentRoute.value
  const next = await work()
  if (currentRoute.value.fullPath === fullPath) await navigateTo(next, options)
}
