import { createContext, useContext, useMemo, useState } from 'react'
import type { MessageRow } from 'tamber-shared/records'
import type { LiveScreen } from 'tamber-shared/remote-desktop/live-screens'
import { useDeviceConnection } from '@/device-link/provider/device-link-context'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { createStore, type Store } from '@/lib/store'
import type { SessionRenderWindow } from '../history-view/window/session-render-window'
import { type BackingResource, useBackingResource } from '../resource-sessions/use-resource-backed-session'
import type { RemoteSession } from '../store/remote-session'
import { useRemoteSessionDetail } from '../store/use-session-store'
import { type SessionDress, useSessionDress } from './dress/session-dress'
import type { SessionPlace } from './session-place'
import { useGapRepair } from './sync/use-gap-repair'
import { type OlderHistory, useOlderHistory } from './sync/use-older-history'
import { type SessionDetailSync, useSessionDetailSync } from './sync/use-session-detail-sync'

/** The sheet that lies over the session; one at a time. */
export type SessionSheet =
  | { kind: 'menu'; view: 'menu' | 'usage' | 'info' | 'rename' | 'folders' }
  /** Of a companion: what it is doing, and its settings, perhaps at once at one of their pages. */
  | { kind: 'glance' }
  | { kind: 'profile'; page?: string }
  | { kind: 'model' | 'search' | 'tags' | 'move' | 'side-chats' | 'goal' | 'permission' | 'leave' | 'team' }

export interface ShownConversation extends SessionRenderWindow {
  /** Its rows, from the folded history and from what came since; of an answer being written perhaps only the beginning. */
  messages: readonly MessageRow[]
  /** Nothing of what was read so far can be seen, and earlier messages are on their way. */
  isIncomplete: boolean
  /** Earlier messages can still be read, and are being read now. */
  hasOlder: boolean
  isLoadingOlder: boolean
  /** Something was sent after it, so that an error at its end stands among the messages. */
  isFollowed: boolean
}

/** What the parts of the session screen share. A store is read where it is shown, so that nothing else draws again. */
export interface SessionScreenState {
  place: SessionPlace
  transport: MobileTamberTransport
  /** What stands behind the conversation, where its route says so. */
  backing: BackingResource | null
  /** Null for a task. */
  dress: SessionDress | null
  /** Null until the phone knows the session. */
  session: RemoteSession | null
  sync: SessionDetailSync
  older: OlderHistory
  /** What the conversation shows now. */
  conversation: Store<ShownConversation | null>
  /** What the last operation failed with, until another one clears it. */
  errorLine: Store<string | null>
  /** A few words that go by themselves. */
  notice: Store<{ message: string } | null>
  /** The row of the conversation that a search stands at. */
  shownItem: Store<string | null>
  sheet: Store<SessionSheet | null>
  /** A change of the session that its computer has not confirmed yet. */
  busy: Store<boolean>
  /** A picture of ticked messages is being made. */
  isSharing: Store<boolean>
  /** The devices that the task is tried on. */
  liveScreens: Store<readonly LiveScreen[]>
  /** The task's computer wants nothing to be sent now. */
  isHeld: Store<boolean>
}

export const SessionScreenContext = createContext<SessionScreenState | null>(null)

export function useSessionScreen(): SessionScreenState {
  const state = useContext(SessionScreenContext)
  if (!state) throw new Error('This belongs into a session screen')
  return state
}

export function useSessionScreenState(place: SessionPlace): SessionScreenState {
  const transport = useMobileTamberTransport(place.deviceId)
  const backing = useBackingResource()
  const dress = useSessionDress(place, backing)
  const session = useRemoteSessionDetail(place.deviceId, place.sessionId)
  const { connectionEpoch } = useDeviceConnection(place.deviceId)
  const sync = useSessionDetailSync(place)
  const older = useOlderHistory(place, sync)
  useGapRepair(place, connectionEpoch, sync)
  const [stores] = useState(() => ({
    conversation: createStore<ShownConversation | null>(null),
    errorLine: createStore<string | null>(null),
    notice: createStore<{ message: string } | null>(null),
    shownItem: createStore<string | null>(null),
    sheet: createStore<SessionSheet | null>(null),
    busy: createStore(false),
    isSharing: createStore(false),
    liveScreens: createStore<readonly LiveScreen[]>([]),
    isHeld: createStore(false),
  }))
  return useMemo(
    () => ({ place, transport, backing, dress, session, sync, older, ...stores }),
    [place, transport, backing, dress, session, sync, older, stores],
  )
}
