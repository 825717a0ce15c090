// What a page does on a person's word, or keeps up to date: busy or not, and what went wrong.

import { onScopeDispose, reactive, ref, shallowRef, type Ref } from 'vue'
import { explain, type Trouble } from '../utils/trouble'

/** An action behind a button. A second press while it runs does nothing. */
export function useTask<A extends unknown[], T>(work: (...args: A) => Promise<T>) {
  const busy = ref(false)
  const trouble = ref<Trouble>()
  const result = shallowRef<T>()

  async function run(...args: A): Promise<boolean> {
    if (busy.value) return false
    busy.value = true
    trouble.value = undefined
    result.value = undefined
    try {
      result.value = await work(...args)
      return true
    } catch (reason) {
      trouble.value = explain(reason)
      return false
    } finally {
      busy.value = false
    }
  }
  return reactive({ busy, trouble, result: result as Ref<T | undefined>, run })
}

/** The answer to the newest question only: asking again cancels the one before, and a late answer is dropped. */
export function useLatest<T>(ask: (signal: AbortSignal) => Promise<T>) {
  const busy = ref(false)
  const trouble = ref<Trouble>()
  const answer = shallowRef<T>()
  let current = new AbortController()

  async function refresh(delay = 0) {
    current.abort()
    const { signal } = (current = new AbortController())
    busy.value = true
    if (delay) await new Promise((resolve) => setTimeout(resolve, delay))
    if (signal.aborted) return
    try {
      const latest = await ask(signal)
      if (signal.aborted) return
      answer.value = latest
      trouble.value = undefined
    } catch (reason) {
      if (signal.aborted) return
      trouble.value = explain(reason)
    }
    busy.value = false
  }
  onScopeDispose(() => current.abort())
  return reactive({ busy, trouble, answer: answer as Ref<T | undefined>, refresh })
}
