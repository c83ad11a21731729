import { useCallback, useRef, useSyncExternalStore } from 'react'
import type { ReadableStore } from './store'

const unset = Symbol('unset')

/** The store's value, or what `select` makes of it. A component draws again only when that differs by `isEqual`. */
export function useStore<T>(store: ReadableStore<T>): T
export function useStore<T, S>(store: ReadableStore<T>, select: (value: T) => S, isEqual?: (a: S, b: S) => boolean): S
export function useStore<T, S = T>(
  store: ReadableStore<T>,
  select?: (value: T) => S,
  isEqual: (a: S, b: S) => boolean = Object.is,
): S {
  const last = useRef<S | typeof unset>(unset)
  const read = useCallback((): S => {
    const next = select ? select(store.get()) : (store.get() as unknown as S)
    // A selector may build a new record each time; React needs the same one until it really differs.
    if (last.current !== unset && isEqual(last.current, next)) return last.current
    last.current = next
    return next
  }, [store, select, isEqual])
  return useSyncExternalStore(store.subscribe, read, read)
}
