// Small settings of the pages, kept in localStorage.

/** The fallback stands for a value that is missing or can't be read. */
export function readStored<T>(key: string, fallback: T): T {
  try {
    return JSON.parse(localStorage.getItem(key)!) ?? fallback
  } catch {
    return fallback
  }
}

export const writeStored = (key: string, value: unknown) => localStorage.setItem(key, JSON.stringify(value))

/** Does nothing if there is no old value, or already a new one. */
export function moveStored(oldKey: string, newKey: string) {
  const value = localStorage.getItem(oldKey)
  if (value === null || localStorage.getItem(newKey) !== null) return
  localStorage.removeItem(oldKey)
  localStorage.setItem(newKey, value)
}
