// For vi.mock(): a stand-in for the module `database`, whose values outlive the modules of a test as they do a page.

export interface FakeEngine<Value = string> {
  texts: Map<string, Value>
  /** The calls that fail. When reading does, writing does too. */
  broken: '' | 'write' | 'read'
}

export const fakeDatabase = <Value>(engine: FakeEngine<Value>) => ({
  Database: class {
    async all(prefix: string) {
      if (engine.broken === 'read') throw new Error('Internal error')
      return [...engine.texts].filter(([key]) => key.startsWith(prefix)).map(([, value]) => value)
    }

    async entries(prefix: string) {
      if (engine.broken === 'read') throw new Error('Internal error')
      return [...engine.texts].filter(([key]) => key.startsWith(prefix))
    }

    async keys(prefix: string) {
      if (engine.broken === 'read') throw new Error('Internal error')
      return [...engine.texts.keys()].filter((key) => key.startsWith(prefix))
    }

    async get(key: string) {
      if (engine.broken === 'read') throw new Error('Internal error')
      return engine.texts.get(key)
    }

    async write(values: Record<string, Value | undefined>) {
      if (engine.broken) throw new Error('no space left on device')
      for (const [key, value] of Object.entries(values)) {
        if (value === undefined) engine.texts.delete(key)
        else engine.texts.set(key, structuredClone(value))
      }
    }

    async remove(keys: string[]) {
      if (engine.broken) throw new Error('no space left on device')
      keys.forEach((key) => engine.texts.delete(key))
    }
  },
})
