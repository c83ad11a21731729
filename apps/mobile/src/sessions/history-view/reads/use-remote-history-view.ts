import { useEffect, useMemo } from 'react'
import { useStore } from '@/lib/use-store'
import type { HistoryView } from '../history-view-controller'
import type { HistoryViewSnapshot } from '../history-view-types'
import { getRemoteHistoryView, mountRemoteHistoryView, type RemoteHistoryReader } from './remote-history-views'

/** The session's history as all screens share it, kept up to date while this one shows it. */
export function useSharedHistoryView(
  deviceId: string | null | undefined,
  sessionId: string,
  reader: RemoteHistoryReader,
  isActive: () => boolean,
  networkAvailable = true,
): HistoryView {
  const entry = useMemo(() => getRemoteHistoryView(deviceId ?? '', sessionId, reader), [deviceId, sessionId, reader])
  const { view } = entry
  useEffect(() => view.setNetworkAvailable(networkAvailable), [view, networkAvailable])
  // biome-ignore lint/correctness/useExhaustiveDependencies: whether it is active counts at the moment of mounting
  useEffect(() => {
    if (deviceId) return mountRemoteHistoryView(entry, reader, isActive())
  }, [deviceId, entry, reader])
  return view
}

/** That it is read again in the background changes nothing that is shown. */
const isSameHistory = (a: HistoryViewSnapshot, b: HistoryViewSnapshot) =>
  (Object.keys({ ...a, ...b }) as (keyof HistoryViewSnapshot)[]).every(
    (name) => name === 'loading' || a[name] === b[name],
  )
const asItIs = (snapshot: HistoryViewSnapshot) => snapshot

/** The same with what it holds now. */
export function useRemoteHistoryView(...place: Parameters<typeof useSharedHistoryView>): {
  view: HistoryView
  snapshot: HistoryViewSnapshot
  isLoadingOlder: boolean
} {
  const view = useSharedHistoryView(...place)
  const store = useMemo(() => ({ get: () => view.getSnapshot(), subscribe: view.subscribe.bind(view) }), [view])
  const snapshot = useStore(store, asItIs, isSameHistory)
  return { view, snapshot, isLoadingOlder: useStore(store, view.isLoadingOlder) }
}
