// Unsaved text, kept in localStorage so that it survives a reload or a closed window.

import { onMounted, reactive, toValue, watch, type MaybeRefOrGetter } from 'vue'
import { readStored, writeStored } from '../utils/storage'

/** If the name changes, the draft moves to the new one. */
export function useDraft(name: MaybeRefOrGetter<string>) {
  const currentKey = () => `draft:${toValue(name)}`
  const draft = reactive({ title: '', body: '' })
  onMounted(() => {
    Object.assign(draft, readStored<object>(currentKey(), {}))
    watch([currentKey, draft], ([key], [oldKey]) => {
      if (key !== oldKey) localStorage.removeItem(oldKey)
      if (draft.title || draft.body) writeStored(key, draft)
      else localStorage.removeItem(key)
    })
  })
  return draft
}

export const clearDraft = (draft: { title: string; body: string }) => Object.assign(draft, { title: '', body: '' })
