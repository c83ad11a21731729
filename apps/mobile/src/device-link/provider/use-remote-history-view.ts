import { useEffect, useMemo } from 'react'
import { useStore } from '@/lib/use-store'
import type { HistoryViewSnapshot } from '@/sessions/history-view/history-view-types'
import type { RemoteHistoryReader } from '@/sessions/history-view/reads/remote-history-views'
import { type HistoryView, historyViews } from './session-mirror'

/** The session's history as all screens share it, kept up to date while this one shows it. */
export function useSharedHistoryView(
  deviceId: string | null | undefined,
  sessionId: string,
  reader: RemoteHistoryReader,
  isActive: () => boolean,
  networkAvailable = true,
): HistoryView {
  const entry = useMemo(() => historyViews().get(deviceId ?? '', sessionId, reader), [deviceId, sessionId, reader])
  const { view } = entry
  useEffect(() => view.setNetworkAvailable(networkAvailable), [view, networkAvailable])
  // biome-ignore lint/correctness/useExhaustiveDependencies: whether it is active counts at the moment of mounting
  useEffect(() => {
    if (deviceId) return historyViews().mount(entry, reader, isActive())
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
