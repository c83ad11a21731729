import { useEffect, useMemo } from 'react'
import { useStore } from '@/lib/use-store'
import type { RemoteHistoryReader } from '@/sessions/history-view/remote-history-views'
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

/** The same with what it holds now: whoever asks for that draws again with every piece of an answer. */
export function useRemoteHistoryView(...place: Parameters<typeof useSharedHistoryView>): {
  view: HistoryView
  snapshot: ReturnType<HistoryView['getSnapshot']>
} {
  const view = useSharedHistoryView(...place)
  const store = useMemo(() => ({ get: () => view.getSnapshot(), subscribe: view.subscribe.bind(view) }), [view])
  return { view, snapshot: useStore(store) }
}
