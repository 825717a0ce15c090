// What the pages keep in the web engine's database. It has the room for what grows with use: localStorage ends at 5 MB.

import { promisifyRequest } from 'idb-keyval'
import { diskSpaceKnown, hasDiskSpace } from './diskSpace'

const beginningWith = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`)

/** Its values are texts, or whatever else the engine can copy. */
export class Database<Value = string> {
  private opened?: Promise<IDBDatabase>

  constructor(
    private readonly name: string,
    private readonly storeName = 'texts',
  ) {}

  /** The values whose keys begin with the prefix, in the order of their keys. */
  async all(prefix: string): Promise<Value[]> {
    const store = await this.begin('readonly')
    return promisifyRequest(store.getAll(beginningWith(prefix)))
  }

  async entries(prefix: string): Promise<[key: string, value: Value][]> {
    const store = await this.begin('readonly')
    const range = beginningWith(prefix)
    const keys = promisifyRequest(store.getAllKeys(range) as IDBRequest<string[]>)
    const values = await promisifyRequest<Value[]>(store.getAll(range))
    return (await keys).map((key, index) => [key, values[index]!])
  }

  async keys(prefix: string): Promise<string[]> {
    const store = await this.begin('readonly')
    return promisifyRequest(store.getAllKeys(beginningWith(prefix)) as IDBRequest<string[]>)
  }

  async get(key: string): Promise<Value | undefined> {
    const store = await this.begin('readonly')
    return promisifyRequest(store.get(key))
  }

  /**
   * Stores all of the values or none, and removes those that are undefined. Later calls see them, and so does the next
   * page if this one ends before they are on the disk.
   */
  async write(values: Record<string, Value | undefined>) {
    try {
      const store = await this.begin('readwrite')
      for (const [key, value] of Object.entries(values)) {
        if (value === undefined) store.delete(key)
        else store.put(value, key)
      }
      store.transaction.commit() // the engine would drop a transaction that is still open when the page ends
      await promisifyRequest(store.transaction)
    } catch (reason) {
      const full = (reason as DOMException | null)?.name === 'QuotaExceededError'
      throw full ? new Error('no space left on device') : reason
    }
  }

  remove(keys: string[]) {
    return this.write(Object.fromEntries(keys.map((key) => [key, undefined])))
  }

  private async begin(mode: IDBTransactionMode) {
    if (mode === 'readonly')
      await diskSpaceKnown() // earlier writes wait for it, and this sees what they store
    else if (!(await hasDiskSpace())) throw new Error('no space left on device')
    try {
      return await this.beginNow(mode)
    } catch (reason) {
      // After a failure, the engine closes the connection, and says so only later.
      if ((reason as DOMException | null)?.name !== 'InvalidStateError') throw reason
      this.opened = undefined
      return this.beginNow(mode)
    }
  }

  private async beginNow(mode: IDBTransactionMode) {
    this.opened ??= this.open()
    // Without waiting for the disk, which would take several milliseconds for each key that is typed.
    const database = await this.opened
    return database.transaction(this.storeName, mode, { durability: 'relaxed' }).objectStore(this.storeName)
  }

  private async open() {
    const request = indexedDB.open(this.name)
    request.onupgradeneeded = () => request.result.createObjectStore(this.storeName)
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
