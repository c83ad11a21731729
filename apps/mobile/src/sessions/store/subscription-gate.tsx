import {
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { PausableSubscriptions } from './pausable-subscriptions'
import { remoteSessionStore } from './remote-session-store'

const GateContext = createContext<PausableSubscriptions | null>(null)

/** Around content that stays mounted while it is hidden: what it reads of the session store rests meanwhile. */
export function RemoteSessionStoreSubscriptionGate({ enabled, children }: { enabled: boolean; children: ReactNode }) {
  const [subscriptions] = useState(() => new PausableSubscriptions(enabled))
  useLayoutEffect(() => {
    subscriptions.setEnabled(enabled)
    return () => subscriptions.setEnabled(false)
  }, [subscriptions, enabled])
  return <GateContext.Provider value={subscriptions}>{children}</GateContext.Provider>
}

/**
 * One value of the store, drawn again when it is another one. Behind a closed gate it stays what it was, unless `identity`
 * says that another thing is asked for.
 */
export function useGatedStoreSnapshot<Value>(
  getSnapshot: () => Value,
  identity: unknown,
  subscribe: (listener: () => void) => () => void = remoteSessionStore.subscribe,
): Value {
  const gate = useContext(GateContext)
  const last = useRef<{ identity: unknown; value: Value } | null>(null)
  const read = () => {
    if (gate && !gate.enabled && last.current && Object.is(last.current.identity, identity)) return last.current.value
    const value = getSnapshot()
    last.current = { identity, value }
    return value
  }
  const listen = useCallback(
    (listener: () => void) => (gate ? gate.subscribe(subscribe, listener) : subscribe(listener)),
    [gate, subscribe],
  )
  return useSyncExternalStore(listen, read, read)
}

const silent = () => () => {}

/** For work that is only worth doing while somebody looks. */
export function useRemoteSessionStoreVisibility() {
  const gate = useContext(GateContext)
  return useMemo(
    () => ({
      isActive: () => gate?.enabled ?? true,
      onResume: (listener: () => void): (() => void) => gate?.subscribe(silent, listener) ?? silent(),
    }),
    [gate],
  )
}
