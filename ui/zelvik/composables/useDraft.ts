// Unsaved text, kept in localStorage so that it survives a reload or a closed window.

import { onMounted, reactive, watch } from 'vue'

export function useDraft(name: string) {
  const key = `draft:${name}`
  const draft = reactive({ title: '', body: '' })
  onMounted(() => {
    Object.assign(draft, stored(key))
    watch(draft, () => {
      if (draft.title || draft.body) localStorage.setItem(key, JSON.stringify(draft))
      else localStorage.removeItem(key)
    })
  })
  return draft
}

function stored(key: string): object | undefined {
  try {
    return JSON.parse(localStorage.getItem(key) ?? '{}')
  } catch {
    return undefined
  }
}

export const clearDraft = (draft: { title: string; body: string }) => Object.assign(draft, { title: '', body: '' })
