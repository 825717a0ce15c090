// Busy and error state for asynchronous actions and queries.

import { onScopeDispose, reactive, ref, shallowRef, watch, type Ref } from 'vue'
import { describeError, type UserError } from '../utils/errors'
import { readStored, writeStored } from '../utils/storage'

/** An action, usually behind a button. Calling `run` while it is busy does nothing. */
export function useTask<A extends unknown[], T>(work: (...args: A) => Promise<T>) {
  const busy = ref(false)
  const error = ref<UserError>()
  const result = shallowRef<T>()

  async function run(...args: A): Promise<boolean> {
    if (busy.value) return false
    busy.value = true
    error.value = undefined
    result.value = undefined
    try {
      result.value = await work(...args)
      return true
    } catch (reason) {
      error.value = describeError(reason)
      return false
    } finally {
      busy.value = false
    }
  }
  return reactive({ busy, error, result: result as Ref<T | undefined>, run })
}

/** A query that keeps only its latest result: `refresh` aborts the previous request and ignores its result. */
export function useQuery<T>(load: (signal: AbortSignal) => Promise<T>) {
  const busy = ref(false)
  const error = ref<UserError>()
  const data = shallowRef<T>()
  let current = new AbortController()

  async function refresh(delay = 0) {
    current.abort()
    const { signal } = (current = new AbortController())
    busy.value = true
    if (delay) await new Promise((resolve) => setTimeout(resolve, delay))
    if (signal.aborted) return
    try {
      const latest = await load(signal)
      if (signal.aborted) return
      data.value = latest
      error.value = undefined
    } catch (reason) {
      if (signal.aborted) return
      error.value = describeError(reason)
    }
    busy.value = false
  }
  onScopeDispose(() => current.abort())
  return reactive({ busy, error, data: data as Ref<T | undefined>, refresh })
}

/** Lets a query that takes seconds begin with what it found last, also after a restart. */
export function rememberResult<T>(query: { data: T | undefined }, key: string) {
  query.data = readStored<T | undefined>(key, undefined)
  watch(
    () => query.data,
    (data) => writeStored(key, data),
  )
}
