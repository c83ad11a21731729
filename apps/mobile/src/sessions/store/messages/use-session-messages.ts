import { useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import * as messageCache from '../../history-view/disk/session-message-cache'
import { remoteSessionStore as store } from '../remote-session-store'
import { MessageCacheUpkeep } from './message-cache-upkeep'
import type { RemoteMessage } from './message-identity'
import { sessionMessageLifecycle } from './session-message-lifecycle'

/** The rows of an open conversation; their copy on disk is kept in step while the screen is there. */
export function useSessionMessages(sessionId: string, deviceId: string): readonly RemoteMessage[] {
  const rows = useSyncExternalStore(store.subscribe, () => store.getMessages(sessionId))
  const retention = useSyncExternalStore(store.subscribe, () => store.getSessionRetention(sessionId))
  const visit = useSyncExternalStore(sessionMessageLifecycle.subscribe, () =>
    sessionMessageLifecycle.getSnapshot(sessionId),
  )
  const [upkeep] = useState(() => new MessageCacheUpkeep(store, messageCache))
  const shown = useMemo(() => ({ deviceId, sessionId, retention }), [deviceId, sessionId, retention])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another visit may write what the last one may not
  useEffect(() => upkeep.restore(shown), [upkeep, shown, visit])
  useEffect(() => upkeep.noteRows(shown, rows), [upkeep, shown, rows])
  useEffect(() => () => upkeep.close(), [upkeep])
  return rows
}
