// For vi.mock(): a stand-in for the module `database`, whose texts outlive the modules of a test as they do a page.

export interface FakeEngine {
  texts: Map<string, string>
  /** The calls that fail. When reading does, writing does too. */
  broken: '' | 'write' | 'read'
}

export const fakeDatabase = (engine: FakeEngine) => ({
  Database: class {
    async all(prefix: string) {
      if (engine.broken === 'read') throw new Error('Internal error')
      return [...engine.texts].flatMap(([key, text]) => (key.startsWith(prefix) ? text : []))
    }

    async get(key: string) {
      if (engine.broken === 'read') throw new Error('Internal error')
      return engine.texts.get(key)
    }

    async write(texts: Record<string, string | undefined>) {
      if (engine.broken) throw new Error('no space left on device')
      for (const [key, text] of Object.entries(texts)) {
        if (text === undefined) engine.texts.delete(key)
        else engine.texts.set(key, text)
      }
    }
  },
})
