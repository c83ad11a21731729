import {
  type Dispatch,
  type RefObject,
  type SetStateAction,
  useCallback,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import type { SessionMessageHistoryRead } from './window/session-window-sync'

export interface HistoryRecoverySource {
  source: unknown
  running: boolean
  startedAt: unknown
  endedAt: unknown
}
export interface HistoryRecoveryLease {
  /** The session is still in the state from which the recovery began. */
  isCurrent(): boolean
  release(): void
}

/** Lets one recovery of a history run at a time for each session that it starts from. */
export function useHistoryRecoveryNavigation({ source, running, startedAt, endedAt }: HistoryRecoverySource) {
  const [pendingSources, setPendingSources] = useState<ReadonlyMap<unknown, symbol>>(new Map())
  const pending = useRef(pendingSources)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another run of the session is another state, even if it looks the same
  const state = useMemo(() => ({ source, running }), [source, running, startedAt, endedAt])
  const current = useRef(state)
  const rendered = useRef(state)
  if (rendered.current !== state) {
    rendered.current = state
    current.current = state
  }
  const change = useCallback((next: ReadonlyMap<unknown, symbol>) => {
    pending.current = next
    setPendingSources(next)
  }, [])
  const invalidate = useCallback(() => {
    current.current = { ...current.current }
  }, [])
  useEffect(() => invalidate, [invalidate])

  const begin = useCallback((): HistoryRecoveryLease | null => {
    const begun = current.current
    if (begun.running || pending.current.has(begun.source)) return null
    const token = Symbol('recovery')
    change(new Map(pending.current).set(begun.source, token))
    return {
      isCurrent: () => current.current === begun,
      release: () => {
        if (pending.current.get(begun.source) !== token) return
        change(new Map([...pending.current].filter(([other]) => other !== begun.source)))
      },
    }
  }, [change])
  const isPending = useCallback(() => pending.current.has(current.current.source), [])
  return { begin, invalidate, isPending, pending: pendingSources.has(source) }
}

/** Something happened in a session that asks for the user: what was read of it no longer counts as the newest. */
export function useSessionActivityInvalidation(activity: {
  liveActivitySig: string
  liveAttention: boolean
  sessionSubscriptionIdentity: string | null
  readAckGateGenRef: RefObject<number>
  setReadAckSyncedKey: (key: null) => void
  setSessionMetadataSyncedKey: (key: null) => void
  setMessageHistoryRead: (read: SessionMessageHistoryRead) => void
  load: () => void
}): void {
  const { liveActivitySig, liveAttention, sessionSubscriptionIdentity } = activity
  const seen = useRef<string | null>(null)
  const latest = useRef(activity)
  latest.current = activity

  useEffect(() => {
    const before = seen.current
    seen.current = liveActivitySig
    if (before === null || !liveAttention || before === liveActivitySig) return
    const { load, readAckGateGenRef, setMessageHistoryRead, setReadAckSyncedKey, setSessionMetadataSyncedKey } =
      latest.current
    setReadAckSyncedKey(null)
    setSessionMetadataSyncedKey(null)
    setMessageHistoryRead({ key: sessionSubscriptionIdentity, synced: false })
    readAckGateGenRef.current += 1
    load()
  }, [liveActivitySig, liveAttention, sessionSubscriptionIdentity])
}

/** For a session that a notification opened: whether the messages that it told of are there. Else null. */
export function useSessionMessageHistoryRead(opened: {
  deviceId: string
  sessionId: string
  notificationResponse: string | null
  subscriptionIdentity: string | null
}): [SessionMessageHistoryRead | null, Dispatch<SetStateAction<SessionMessageHistoryRead | null>>] {
  const { deviceId, sessionId, notificationResponse, subscriptionIdentity } = opened
  const identity = JSON.stringify([deviceId, sessionId, notificationResponse])
  const start = () => (notificationResponse === null ? null : { key: subscriptionIdentity, synced: false })
  const [read, setRead] = useState(start)
  const [shownIdentity, setShownIdentity] = useState(identity)
  if (shownIdentity !== identity) {
    setShownIdentity(identity)
    setRead(start)
  }
  return [read, setRead]
}
