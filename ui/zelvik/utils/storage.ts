// Small settings of the pages, kept in localStorage. What grows with use is in the database.

/** The fallback stands for a value that is missing or can't be read. */
export function readStored<T>(key: string, fallback: T): T {
  try {
    return JSON.parse(localStorage.getItem(key)!) ?? fallback
  } catch {
    return fallback
  }
}

export const writeStored = (key: string, value: unknown) => localStorage.setItem(key, JSON.stringify(value))

export const keysOf = (storage: Storage) => Array.from({ length: storage.length }, (_, index) => storage.key(index)!)
