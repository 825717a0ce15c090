const RENDER_INTERVAL_MS = 50

/** Collects the items of a stream and hands them on at most every 50 ms, so that a fast one leaves time for typing. */
export function batched<T>(apply: (items: T[]) => void) {
  let items: T[] = []
  let timer: ReturnType<typeof setTimeout> | undefined

  function flush() {
    clearTimeout(timer)
    timer = undefined
    const batch = items
    items = []
    apply(batch)
  }

  function add(item: T) {
    items.push(item)
    timer ??= setTimeout(flush, RENDER_INTERVAL_MS)
  }
  return { add, flush }
}
