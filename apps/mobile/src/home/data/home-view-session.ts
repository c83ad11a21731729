/*
 * Keeps interface state by key in an object that lives longer than the screens, and lets
 * components use it like useState. Components with the same session and key share one value, and a
 * write wakes those that subscribed to the key. When the account owner changes, the next call of
 * getHomeViewSession starts an empty session.
 */
import { useCallback, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { KeyedListeners } from '@/lib/keyed-listeners'

type Initial<Value> = Value | (() => Value)
/**
 * A function counts as a maker of the value, so a value that is itself a function has to be
 * wrapped in one.
 */
const resolve = <Value>(initial: Initial<Value>): Value =>
  typeof initial === 'function' ? (initial as () => Value)() : initial

/** What a user has typed, chosen and folded on the home, while its screens come and go. Nothing of it is stored. */
export class HomeViewSession {
  private readonly values = new Map<string, unknown>()
  private readonly listeners = new KeyedListeners()

  has = (key: string): boolean => this.values.has(key)
  /**
   * The first read stores the initial value, so later reads give the same reference, as
   * useSyncExternalStore needs. It tells no listener, because it runs during rendering.
   */
  read<Value>(key: string, initial: Initial<Value>): Value {
    if (!this.values.has(key)) this.values.set(key, resolve(initial))
    return this.values.get(key) as Value
  }
  write(key: string, value: unknown): void {
    // An equal value wakes nobody. The check for the key lets undefined be stored under a new key.
    if (this.values.has(key) && Object.is(this.values.get(key), value)) return
    this.values.set(key, value)
    this.listeners.emit(key)
  }
  subscribe = (key: string, listener: () => void): (() => void) => this.listeners.add(key, listener)
}

let owner = getMobileAuthOwner()
let session = new HomeViewSession()

/** Empty again for each account. */
export function getHomeViewSession(): HomeViewSession {
  // Compared on each call. The old session is replaced rather than emptied, so whoever still holds
  // it keeps the old values.
  const current = getMobileAuthOwner()
  if (current !== owner) {
    owner = current
    session = new HomeViewSession()
  }
  return session
}

const never = () => () => {}

/** State of a component that outlives it; without a view session it is the component's own. */
export function useRetainedHomeState<Value>(
  viewSession: HomeViewSession | null | undefined,
  key: string,
  initial: Initial<Value>,
  onChange?: (value: Value) => void,
): [Value, (next: Value | ((current: Value) => Value)) => void] {
  const [local, setLocal] = useState<Value>(() => (viewSession ? viewSession.read(key, initial) : resolve(initial)))
  const subscribe = useCallback(
    (listener: () => void) => (viewSession ? viewSession.subscribe(key, listener) : never()),
    [viewSession, key],
  )
  // If the session or the key changes later and has no value yet, it starts with the local one.
  const read = () => (viewSession ? viewSession.read(key, () => local) : local)
  const value = useSyncExternalStore(subscribe, read, read)
  const latest = useRef({ value, onChange })
  useLayoutEffect(() => {
    latest.current = { value, onChange }
  }, [value, onChange])
  const setValue = useCallback(
    (next: Value | ((current: Value) => Value)) => {
      const { current } = latest
      // Updated at once, not at the next render: two calls of n => n + 1 in a row turn 1 into 3.
      current.value = typeof next === 'function' ? (next as (current: Value) => Value)(current.value) : next
      viewSession?.write(key, current.value)
      // Wrapped, as React would otherwise call a value that is a function. Without a view session
      // this is what draws the component again.
      setLocal(() => current.value)
      current.onChange?.(current.value)
    },
    [viewSession, key],
  )
  return [value, setValue]
}
