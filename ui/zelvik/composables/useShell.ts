// The desktop shell's commands and events, as the window gives them to its pages.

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

/** Gives a function that stops listening. */
export function listen<T>(event: string, handler: (payload: T) => void): () => void {
  return window.zelvik?.listen<T>(event, ({ payload }) => handler(payload)) ?? (() => {})
}

/** Opens a web, mail or telephone address in the program that the person has for it. */
export const openOutside = useTask((address: string) => invoke('plugin:shell|open', { path: address }))
