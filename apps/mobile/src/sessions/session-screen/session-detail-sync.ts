/*
 * Fetches a session, its latest messages, its pending interactions and its input projection from
 * the computer and puts them into the store, whenever the link is online and its epoch changes.
 * Separate effects enter and leave the message detail, give up the subscription, and fetch,
 * because each has to end at a different moment. The returned state begins as loading; once it is
 * ready it stays so, and a later failure is only logged.
 */
import { useEffect, useState } from 'react'
import type { InputProjection, MessageRow, PendingInteraction, SessionRecord } from 'tamber-shared/records'
import { useAuth } from '@/auth/auth-context'
import { awaitComputer } from '@/device-link/provider/await-computer'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import { log } from '@/lib/log'
import { remoteSessionStore } from '../store/remote-session-store'
import { sessionMessageLifecycle } from '../store/session-message-lifecycle'

const PAGE_SIZE = 20

/** Keeps an open session in step with its computer: once on opening it, and again on every new connection. */
export function useSessionDetailSync(deviceId: string, deviceName: string, sessionId: string) {
  const { status, connectionEpoch, openLink, subscribe, unsubscribe, invoke } = useDeviceLink(deviceId)
  const { user } = useAuth()
  const [state, setState] = useState<'loading' | 'ready' | 'failed'>('loading')

  // biome-ignore lint/correctness/useExhaustiveDependencies: the store starts anew when it learns whose it is
  useEffect(() => {
    if (!sessionId) return
    const authority = remoteSessionStore.enterSessionMessageDetail(sessionId)
    return () => void sessionMessageLifecycle.leave(sessionId, 'screen-left', authority)
  }, [sessionId, user?.id])

  // Kept apart from the fetching effect, which also runs again on a new status or epoch: a
  // reconnect would otherwise give up the subscription each time.
  useEffect(() => {
    if (!deviceId || !sessionId) return
    const owner = `session:${sessionId}`
    const topics = ['sessions', owner]
    return () => void unsubscribe(owner, deviceId, topics).catch(() => undefined)
  }, [deviceId, sessionId, unsubscribe])

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new connection may have missed something
  useEffect(() => {
    if (!deviceId || status !== 'online') return
    // Turns false on cleanup. An answer that comes later is dropped, and a late error no longer
    // sets the state.
    let current = true
    const sync = async () => {
      // Taken before the first wait and handed back with the messages, so the store can judge them
      // by the time of asking. The projection epoch below serves the projection in the same way.
      const authority = remoteSessionStore.captureSessionMessageAuthority(sessionId)
      await openLink(deviceId)
      // Subscribed before fetching: a change between the two would otherwise be in neither.
      await subscribe(`session:${sessionId}`, deviceId, ['sessions', `session:${sessionId}`])
      const projectionEpoch = remoteSessionStore.captureInputProjectionAuthorityEpoch(sessionId)
      const [session, messages, interactions, projection] = await Promise.all([
        invoke<SessionRecord>(deviceId, 'local-db:sessions:get', [sessionId]),
        invoke<MessageRow[]>(deviceId, 'local-db:messages:list', [sessionId, { limit: PAGE_SIZE }]),
        invoke<PendingInteraction[]>(deviceId, 'tamber:get-pending-interactions', [sessionId]),
        invoke<InputProjection>(deviceId, 'tamber:input:get-projection', [sessionId]),
      ])
      if (!current) return
      remoteSessionStore.batch(() => {
        remoteSessionStore.upsertDeviceSession(deviceId, deviceName, session)
        // A full page is taken as a sign of older messages: 20 rows give true, 19 give false.
        const moreBeyondWindow = messages.length >= PAGE_SIZE
        remoteSessionStore.setLatestMessageWindow(sessionId, messages, { authority, moreBeyondWindow })
        remoteSessionStore.setPendingInteractions(sessionId, interactions)
        remoteSessionStore.setInputProjectionIfCurrent(sessionId, projection, projectionEpoch)
      })
      setState('ready')
    }
    awaitComputer(sync).catch((error) => {
      log('warn', 'recovery', 'session sync failed', { error: String(error) })
      if (current) setState((before) => (before === 'ready' ? before : 'failed'))
    })
    return () => {
      current = false
    }
  }, [deviceId, sessionId, status, connectionEpoch, openLink, subscribe, invoke])
  return state
}
