/** One object store of the browser's database, opened on first use. */
export interface RecordStore {
  get<T>(key: string): Promise<T | undefined>
  put(key: string, value: unknown): Promise<void>
  delete(keys: readonly string[]): Promise<void>
  keys(range?: IDBKeyRange): Promise<string[]>
}

function settled<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
}

function committed(transaction: IDBTransaction): Promise<void> {
  return new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve()
    transaction.onabort = () => reject(transaction.error)
  })
}

export function openRecordStore(name: string): RecordStore {
  let opening: Promise<IDBDatabase> | null = null
  const database = () => {
    opening ??= new Promise<IDBDatabase>((resolve, reject) => {
      const request = indexedDB.open(name, 1)
      request.onupgradeneeded = () => request.result.createObjectStore('records')
      request.onsuccess = () => resolve(request.result)
      request.onerror = () => reject(request.error)
    }).catch((error) => {
      opening = null
      throw error
    })
    return opening
  }
  const records = async (mode: IDBTransactionMode) =>
    (await database()).transaction('records', mode).objectStore('records')
  return {
    get: async <T>(key: string) => settled<T | undefined>((await records('readonly')).get(key)),
    async put(key, value) {
      const store = await records('readwrite')
      store.put(value, key)
      await committed(store.transaction)
    },
    async delete(keys) {
      const store = await records('readwrite')
      for (const key of keys) store.delete(key)
      await committed(store.transaction)
    },
    keys: async (range) => (await settled((await records('readonly')).getAllKeys(range))) as string[],
  }
}
