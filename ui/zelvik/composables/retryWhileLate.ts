import { watch } from 'vue'
import type { Provider } from '../utils/chat/protocol'

const MAX_RETRIES = 10
const RETRY_MS = 2_000

/** Asks again while a tool hasn't answered in time. */
export function retryWhileLate<T>(
  query: { data?: T; refresh(delay: number): Promise<void> },
  providersOf: (data: T) => (Pick<Provider, 'health'> | undefined)[],
) {
  let retries = 0
  watch(
    () => query.data,
    (data) => {
      const late = data && providersOf(data).some((provider) => provider?.health.late)
      if (late && retries++ < MAX_RETRIES) void query.refresh(RETRY_MS)
    },
  )
}
