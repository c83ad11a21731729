import { Listeners } from './listeners'

export interface ReadableStore<T> {
  get(): T
  subscribe(listener: () => void): () => void
}

export interface Store<T> extends ReadableStore<T> {
  /** Takes the value, or a function of the current one. Setting the same value again tells nobody. */
  set(next: T | ((current: T) => T)): void
}

export function createStore<T>(initial: T): Store<T> {
  let value = initial
  const listeners = new Listeners()
  return {
    get: () => value,
    set(next) {
      const resolved = typeof next === 'function' ? (next as (current: T) => T)(value) : next
      if (Object.is(resolved, value)) return
      value = resolved
      listeners.emit()
    },
    subscribe: (listener) => listeners.add(listener),
  }
}
