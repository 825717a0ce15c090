// Whether the disk with the web engine's data has room for more. On a full disk, the engine loses whole databases when
// a page writes to one of them.

const NEEDED_BYTES = 16 * 1024 * 1024
const KEPT_MS = 1000 // so that typing doesn't ask for each key
const TIMEOUT_MS = 1000

let askedAt = -Infinity
let answer = Promise.resolve(true)

export function hasDiskSpace(): Promise<boolean> {
  if (Date.now() - askedAt > KEPT_MS) {
    askedAt = Date.now()
    answer = ask()
  }
  return answer
}

/** Resolves once those who have asked so far know the answer. */
export const diskSpaceKnown = (): Promise<unknown> => answer

async function ask() {
  const late = new Promise((resolve) => setTimeout(resolve, TIMEOUT_MS))
  const free = await Promise.race([window.zelvik?.invoke('web_storage_free_bytes', {}), late]).catch(() => {})
  return typeof free !== 'number' || free >= NEEDED_BYTES // unknown is no reason to lose what was typed
}
