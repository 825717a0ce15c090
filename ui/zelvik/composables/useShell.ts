// The desktop shell's commands and events (window.zelvik).

import { useTask } from './useTask'

interface ShellEvent<T> {
  event: string
  payload: T
}

interface Shell {
  invoke(command: string, args: object): Promise<unknown>
  listen<T>(event: string, handler: (event: ShellEvent<T>) => void): () => void
}

declare global {
  interface Window {
    zelvik?: Shell
  }
}

export async function invoke<T = unknown>(command: string, args: object = {}): Promise<T> {
  if (!window.zelvik) throw new Error('These pages work inside the Zelvik app.')
  try {
    return (await window.zelvik.invoke(command, args)) as T
  } catch (reason) {
    throw new Error(String(reason))
  }
}

/** Returns a function that unsubscribes. */
export function listen<T>(event: string, handler: (payload: T) => void): () => void {
  return window.zelvik?.listen<T>(event, ({ payload }) => handler(payload)) ?? (() => {})
}

/** Opens a web, mail or telephone URL in the system's default application. */
export const openExternal = useTask((url: string) => invoke('plugin:shell|open', { path: url }))
