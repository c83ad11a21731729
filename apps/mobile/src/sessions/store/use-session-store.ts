/*
 * Lets React components read the session store: each hook hands `useGatedStoreSnapshot` a reader,
 * an identity and, where the whole store would be too much, a narrower subscription. React
 * compares what a reader returns by reference, so a reader that builds its value must return the
 * same one while nothing has changed, or the component would be drawn without end. The identity
 * stands for the hook's arguments: behind a closed gate a value is read anew only when that
 * differs, so an argument left out of it would go unnoticed there.
 */
import { useCallback, useMemo, useRef } from 'react'
import type { PendingInteraction, SessionRecord } from 'tamber-shared/records'
import type { NamedDevice } from '@/labels/computers/device-identity'
import type { InputProjection } from '../composer/queue/input-projection'
import type { AgentTaskUpdates } from '../conversation/agents/agent-task-updates'
import type { SessionRunStatus } from './activity/run-status'
import type { ConversationSearchDeviceModel } from './lists/device-directory'
import type { RemoteMessage } from './messages/message-identity'
import { deepValueEqual } from './record-equality'
import type { RemoteSession } from './remote-session'
import { remoteSessionStore as store } from './remote-session-store'
import { useGatedStoreSnapshot } from './subscription-gate'

const ALWAYS = 'always'
/**
 * Kept outside the hooks, because a function made anew on each draw would make React subscribe
 * again each time.
 */
const never = () => () => {}

// Lists

export const useRemoteSessions = (): readonly RemoteSession[] => useGatedStoreSnapshot(store.getVisibleSessions, ALWAYS)
/**
 * Hears only of notices that follow a `bumpHomeStatusVersion`; a change emitted without one does
 * not redraw the home list by itself.
 */
export const useRemoteHomeSessions = (): readonly RemoteSession[] =>
  useGatedStoreSnapshot(store.getHomeSessions, ALWAYS, store.subscribeHomeStatus)
export const useRemoteDeviceIdentity = (): readonly NamedDevice[] =>
  useGatedStoreSnapshot(store.getDeviceIdentity, ALWAYS)
export const useRemoteConversationSearchDeviceModels = (): readonly ConversationSearchDeviceModel[] =>
  useGatedStoreSnapshot(store.getConversationSearchDeviceModels, ALWAYS)

/** The titles of these sessions, as far as they have any; another record only when one of them changed. */
export function useRemoteSessionTitles(sessionIds: readonly string[]): Readonly<Record<string, string>> | null {
  const read = () => {
    if (sessionIds.length === 0) return null
    const visible = new Map(store.getVisibleSessions().map((session) => [session.id, session.title?.trim()]))
    const titles = sessionIds.flatMap((id) => (visible.get(id) ? [[id, visible.get(id)]] : []))
    // Text instead of an object, since equal strings are the same snapshot. With s0 titled 'One'
    // and s1 titled ' ' it is {"s0":"One"}; when no title is left it is null.
    return titles.length > 0 ? JSON.stringify(Object.fromEntries(titles)) : null
  }
  // The array itself is the identity, so callers should keep it between draws: an equal but new
  // one counts as another question and is read even behind a closed gate.
  const text = useGatedStoreSnapshot(read, sessionIds, sessionIds.length === 0 ? never : undefined)
  return useMemo(() => (text === null ? null : JSON.parse(text)), [text])
}

// One session

export function useRemoteSessionDetail(deviceId: string, sessionId: string): RemoteSession | null {
  const read = () =>
    store.getSessions().find((row) => row.id === sessionId && row.deviceLinkDeviceId === deviceId) ?? null
  // One string compares by value, where an array of both ids would be another identity on each
  // draw.
  return useGatedStoreSnapshot(read, `${deviceId}\n${sessionId}`)
}
/** The computer that has the session, as soon as one lists it. */
export const useSessionDeviceId = (sessionId: string): string | null =>
  useGatedStoreSnapshot(() => store.getSessionDeviceId(sessionId) ?? null, sessionId)
export const useRemoteSessionMessages = (sessionId: string): readonly RemoteMessage[] =>
  useGatedStoreSnapshot(() => store.getMessages(sessionId), sessionId)
/** Another object each time that the session's history must be read again. */
export const useSessionHistoryInvalidation = (sessionId: string): object | undefined =>
  useGatedStoreSnapshot(() => store.getHistoryInvalidation(sessionId), sessionId)
export const useAgentTaskUpdates = (sessionId: string): AgentTaskUpdates =>
  useGatedStoreSnapshot(() => store.getAgentTaskUpdates(sessionId), sessionId)
export const useSessionRunStatus = (sessionId: string): SessionRunStatus =>
  useGatedStoreSnapshot(() => store.getSessionRunStatus(sessionId), sessionId)
export const useSessionRunning = (sessionId: string): boolean =>
  useGatedStoreSnapshot(() => store.isSessionRunning(sessionId), sessionId, store.subscribeHomeStatus)
export const useSessionInputProjection = (sessionId: string): InputProjection =>
  useGatedStoreSnapshot(() => store.getInputProjection(sessionId), sessionId)
export const useSessionPendingInteractions = (sessionId: string): readonly PendingInteraction[] =>
  useGatedStoreSnapshot(() => store.getVisiblePendingInteractions(sessionId), sessionId)

export function useRemoteSessionMessagePreview(sessionId: string): string | null {
  // A new function on each draw would mean leaving and joining the preview listeners each time, so
  // it changes only with the session.
  const subscribe = useCallback(
    (listener: () => void) => store.subscribeSessionMessagePreview(sessionId, listener),
    [sessionId],
  )
  return useGatedStoreSnapshot(() => store.getSessionListMessagePreview(sessionId), sessionId, subscribe)
}

export type SessionUsage = Partial<Pick<SessionRecord, 'totalCostUsd' | 'totalMoney' | 'totalTokenUsage'>>
const NO_USAGE: SessionUsage = Object.freeze({})

/** What a session has cost so far; the same record while that is unchanged. */
export function useRemoteSessionUsage(sessionId: string, enabled = true): SessionUsage {
  const last = useRef(NO_USAGE)
  const read = () => {
    const session = enabled ? store.getSession(sessionId) : undefined
    if (!session) return NO_USAGE
    const { totalCostUsd, totalMoney, totalTokenUsage } = session
    const usage = { totalCostUsd, totalMoney, totalTokenUsage }
    // A patch of other fields leads to totals that are equal but newly wrapped; the earlier object
    // is then handed out again, so nothing is redrawn.
    if (!deepValueEqual(last.current, usage)) last.current = usage
    return last.current
  }
  return useGatedStoreSnapshot(read, `${enabled}\n${sessionId}`)
}

/**
 * Switched off, the answer stays 0, so new messages cause no redraw although the hook still
 * listens.
 */
export const useRemoteMessageVersion = (enabled = true): number =>
  useGatedStoreSnapshot(() => (enabled ? store.getMessageVersion() : 0), enabled)

// Counters, for what only needs to know that something of a kind has changed

export const useRemoteHomeStatusVersion = (): number =>
  useGatedStoreSnapshot(store.getHomeStatusVersion, ALWAYS, store.subscribeHomeStatus)

export const useRemoteSessionStoreVersion = (): number => useGatedStoreSnapshot(store.getStoreVersion, ALWAYS)
