import { createSerialQueue } from './serial-queue'
import { createStore, type ReadableStore } from './store'

/** The part of a key-value store that a persisted value needs. */
export interface StringStorage {
  getItem(key: string): Promise<string | null>
  setItem(key: string, value: string): Promise<void>
  removeItem(key: string): Promise<void>
}

export interface PersistedValue<T> extends ReadableStore<T> {
  /** Reads the stored value once; later calls join the first. A value that the user set meanwhile wins. */
  hydrate(): Promise<T>
  isHydrated(): boolean
  /** In force at once; completes when stored. A failure to store reaches the caller, the value stays for this run. */
  set(value: T): Promise<void>
}

export interface PersistedValueOptions<T> {
  storage: StringStorage
  key: string
  fallback: T
  /** Null for anything that this version does not understand. */
  parse: (text: string) => T | null
  serialize?: (value: T) => string
  isEqual?: (a: T, b: T) => boolean
}

/** A preference under one key. The default is stored as no key, so that a later default reaches those who never chose. */
export function createPersistedValue<T>(options: PersistedValueOptions<T>): PersistedValue<T> {
  const { storage, key, fallback, parse, serialize = JSON.stringify, isEqual = Object.is } = options
  const store = createStore(fallback)
  const write = createSerialQueue()
  let hydration: Promise<void> | null = null
  let hydrated = false
  let chosen = false

  return {
    get: store.get,
    subscribe: store.subscribe,
    isHydrated: () => hydrated,
    hydrate() {
      hydration ??= storage
        .getItem(key)
        .then((text) => (text === null ? null : parse(text)))
        .catch(() => null)
        .then((stored) => {
          hydrated = true
          if (stored !== null && !chosen) store.set(() => stored)
        })
      // What is in force now: it may have been changed since it was read.
      return hydration.then(store.get)
    },
    set(value) {
      chosen = true
      store.set(() => value)
      return write(() => (isEqual(value, fallback) ? storage.removeItem(key) : storage.setItem(key, serialize(value))))
    },
  }
}

/** JSON with a `version` member; other versions and damaged texts read as null. */
export function parseVersioned<T>(
  text: string,
  version: number,
  read: (record: Record<string, unknown>) => T | null,
): T | null {
  try {
    const record: unknown = JSON.parse(text)
    if (typeof record !== 'object' || record === null || (record as { version?: unknown }).version !== version)
      return null
    return read(record as Record<string, unknown>)
  } catch {
    return null
  }
}
