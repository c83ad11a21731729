/** One object store of the browser's database, opened on first use. */
export interface RecordStore {
  get<T>(key: string): Promise<T | undefined>
  put(key: string, value: unknown): Promise<void>
  /** The record that stands under the key; the given one when there was none. Two pages that ask at once get the same. */
  getOrPut<T>(key: string, value: T): Promise<T>
  delete(keys: readonly string[]): Promise<void>
  keys(range?: IDBKeyRange): Promise<string[]>
  /** Reads and writes that no other page can come between. */
  change(work: (records: IDBObjectStore) => void | Promise<void>): Promise<void>
}

export function settled<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = (event) => {
      // Or the browser gives up whatever else was asked for with it.
      event.preventDefault()
      reject(request.error)
    }
  })
}

function committed(transaction: IDBTransaction): Promise<void> {
  return new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve()
    transaction.onabort = () => reject(transaction.error ?? new Error('The browser did not store the change'))
  })
}

export function openRecordStore(name: string): RecordStore {
  let opening: Promise<IDBDatabase> | null = null
  const database = () => {
    opening ??= new Promise<IDBDatabase>((resolve, reject) => {
      const request = indexedDB.open(name, 1)
      request.onupgradeneeded = () => request.result.createObjectStore('records')
      request.onerror = () => reject(request.error)
      request.onsuccess = () => {
        // Browsers close databases on their own, as when the user clears the site's data.
        request.result.onclose = () => {
          opening = null
        }
        resolve(request.result)
      }
    }).catch((error) => {
      opening = null
      throw error
    })
    return opening
  }
  const records = (from: IDBDatabase, mode: IDBTransactionMode) =>
    from.transaction('records', mode).objectStore('records')

  /**
   * What is asked for at one moment is read together, and comes together: a start asks for thirty records, and would
   * have the screens drawn anew for each.
   */
  let reading: { store: IDBObjectStore; open: number; answers: (() => void)[] } | null = null
  async function read<T>(ask: (store: IDBObjectStore) => IDBRequest<T>): Promise<T> {
    const from = await database()
    let request: IDBRequest<T> | null = null
    try {
      if (reading) request = ask(reading.store)
    } catch (error) {
      // That moment is over.
      if ((error as Error).name !== 'TransactionInactiveError') throw error
    }
    if (!reading || !request) {
      reading = { store: records(from, 'readonly'), open: 0, answers: [] }
      request = ask(reading.store)
    }
    const asked = request
    const together = reading
    together.open += 1
    return new Promise((resolve, reject) => {
      const note = (answer: () => void) => {
        together.answers.push(answer)
        together.open -= 1
        if (together.open === 0) for (const each of together.answers.splice(0)) each()
      }
      settled(asked).then(
        (value) => note(() => resolve(value)),
        (error) => note(() => reject(error)),
      )
    })
  }

  const change: RecordStore['change'] = async (work) => {
    const store = records(await database(), 'readwrite')
    // Whoever reads from now on finds what is written here.
    reading = null
    const done = committed(store.transaction)
    try {
      await work(store)
    } catch (error) {
      done.catch(() => undefined)
      try {
        store.transaction.abort()
      } catch {
        // It had ended by itself.
      }
      throw error
    }
    await done
  }
  return {
    change,
    get: <T>(key: string) => read<T | undefined>((store) => store.get(key)),
    put: (key, value) => change((store) => void store.put(value, key)),
    async getOrPut<T>(key: string, value: T) {
      let standing = value
      await change(async (store) => {
        const found = await settled<T | undefined>(store.get(key))
        if (found === undefined) store.put(value, key)
        else standing = found
      })
      return standing
    },
    delete: (keys) =>
      change((store) => {
        for (const key of keys) store.delete(key)
      }),
    keys: (range) => read((store) => store.getAllKeys(range) as IDBRequest<string[]>),
  }
}
