// Texts in the web engine's database. It has the room for what grows with use: localStorage ends at 5 MB.

import { promisifyRequest } from 'idb-keyval'

export class Database {
  private opened?: Promise<IDBDatabase>

  constructor(private readonly name: string) {}

  /** The texts whose keys begin with the prefix, in the order of their keys. */
  async all(prefix: string): Promise<string[]> {
    const store = await this.begin('readonly')
    return promisifyRequest(store.getAll(IDBKeyRange.bound(prefix, `${prefix}\uffff`)))
  }

  async get(key: string): Promise<string | undefined> {
    const store = await this.begin('readonly')
    return promisifyRequest(store.get(key))
  }

  /**
   * Stores all of the texts or none, and removes those that are undefined. Later calls see them, and so does the next
   * page if this one ends before they are on the disk.
   */
  async write(texts: Record<string, string | undefined>) {
    try {
      const store = await this.begin('readwrite')
      for (const [key, text] of Object.entries(texts)) {
        if (text === undefined) store.delete(key)
        else store.put(text, key)
      }
      store.transaction.commit() // the engine would drop a transaction that is still open when the page ends
      await promisifyRequest(store.transaction)
    } catch (reason) {
      const full = (reason as DOMException | null)?.name === 'QuotaExceededError'
      throw full ? new Error('no space left on device') : reason
    }
  }

  private async begin(mode: IDBTransactionMode) {
    this.opened ??= this.open()
    // Without waiting for the disk, which would take several milliseconds for each key that is typed.
    return (await this.opened).transaction('texts', mode, { durability: 'relaxed' }).objectStore('texts')
  }

  private async open() {
    const request = indexedDB.open(this.name)
    request.onupgradeneeded = () => request.result.createObjectStore('texts')
    try {
      const database = await promisifyRequest(request)
      database.onclose = () => (this.opened = undefined)
      return database
    } catch (reason) {
      this.opened = undefined
      throw reason
    }
  }
}
