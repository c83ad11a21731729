import type {
  GoalStatus,
  InputProjection,
  MessageRow,
  PendingInteraction,
  SessionPatch,
  SessionRecord,
} from 'tamber-shared/records'
import { getMobileAuthOwner, subscribeMobileAuthOwner } from '@/auth/auth-owner'
import type { SessionMessageAuthority, SessionMirror } from '@/device-link/provider/session-mirror'
import { type Clock, systemClock } from '@/lib/clock'
import type { RemoteMessage } from './message-identity'
import { MessageWindows } from './message-windows'
import { PendingInteractions } from './pending-interactions'
import { applyRemotePush } from './push-handling'
import { deepValueEqual } from './record-equality'
import { RunStatuses } from './run-status'
import { SessionLists } from './session-lists'
import type { SessionParts } from './session-parts'
import { StoreCore } from './store-core'
import { StreamingText } from './streaming-text'

/** The phone's picture of every session on every computer, fed by reads and pushes that may overtake each other. */
export class RemoteSessionStore implements SessionMirror {
  private readonly parts: SessionParts
  private readonly generations = new Map<string, number>()
  private readonly entered = new Set<string>()

  constructor(clock: Clock = systemClock) {
    const core = new StoreCore()
    const windows = new MessageWindows(core)
    this.parts = {
      core,
      windows,
      lists: new SessionLists(core),
      streaming: new StreamingText(windows, clock),
      interactions: new PendingInteractions(core),
      runs: new RunStatuses(core),
      projections: new Map(),
      goals: new Map(),
      forget: (sessionId) => this.forgetSession(sessionId),
    }
  }

  // Who wants to hear of what

  subscribe = (listener: () => void): (() => void) => this.parts.core.subscribe(listener)
  subscribeHomeStatus = (listener: () => void): (() => void) => this.parts.core.subscribeHomeStatus(listener)
  subscribeSessionMessagePreview = (sessionId: string, listener: () => void): (() => void) =>
    this.parts.core.subscribePreview(sessionId, listener)
  getStoreVersion = (): number => this.parts.core.storeVersion
  batch = (change: () => void): void => this.parts.core.batch(change)

  // Sessions

  getSessions = () => this.parts.lists.getSessions()
  getVisibleSessions = () => this.parts.lists.getVisibleSessions()
  getSession = (sessionId: string) => this.parts.lists.get(sessionId)
  getSessionDeviceId = (sessionId: string) => this.parts.lists.deviceOf(sessionId)
  setDeviceSessions = (deviceId: string, name: string, rows: readonly SessionRecord[]): void =>
    this.parts.lists.set(deviceId, name, rows)
  hydrateDeviceSessionsIfEmpty = (deviceId: string, name: string, rows: readonly SessionRecord[]): void =>
    this.parts.lists.hydrateIfEmpty(deviceId, name, rows)
  upsertDeviceSession = (deviceId: string, name: string, row: SessionRecord): void =>
    this.parts.lists.upsert(deviceId, name, row)
  applySessionPatch(deviceId: string, sessionId: string, patch: SessionPatch): void {
    if (this.parts.lists.patch(deviceId, sessionId, patch)) this.forgetSession(sessionId)
  }
  captureDeviceSessionListMutationEpoch = (deviceId: string): number => this.parts.lists.captureEpoch(deviceId)
  isDeviceSessionListMutationEpochCurrent = (deviceId: string, epoch: number): boolean =>
    this.parts.lists.isEpochCurrent(deviceId, epoch)
  registerReseedHandler = (deviceId: string, handler: () => void): (() => void) =>
    this.parts.lists.registerReseedHandler(deviceId, handler)
  requestReseed = (deviceId: string): void => this.parts.lists.requestReseed(deviceId)
  onSessionRemoved = (listener: (deviceId: string, sessionId: string) => void): (() => void) =>
    this.parts.lists.removed.add(listener)

  // Messages

  getMessages = (sessionId: string): readonly RemoteMessage[] => this.parts.windows.get(sessionId)

  /** The session screen opens: what it reads from now on may be written while it stays. */
  enterSessionMessageDetail(sessionId: string): SessionMessageAuthority {
    this.entered.add(sessionId)
    return this.captureSessionMessageAuthority(sessionId)
  }
  hasSessionMessageDetailEntered = (sessionId: string): boolean => this.entered.has(sessionId)
  captureSessionMessageAuthority = (sessionId: string): SessionMessageAuthority => ({
    generation: this.generations.get(sessionId) ?? 0,
  })
  isSessionMessageAuthorityCurrent = (sessionId: string, { generation }: SessionMessageAuthority): boolean =>
    (this.generations.get(sessionId) ?? 0) === generation
  captureUnenteredSessionMessageAuthority = (sessionId: string) =>
    this.entered.has(sessionId) ? null : { ...this.captureSessionMessageAuthority(sessionId), resetEpoch: 0 }
  canCommitUnenteredSessionMessageWindow = (): boolean => true

  setLatestMessageWindow(
    sessionId: string,
    rows: readonly MessageRow[],
    { authority, moreBeyondWindow }: { authority?: SessionMessageAuthority; moreBeyondWindow: boolean },
  ): boolean {
    if (authority && !this.isSessionMessageAuthorityCurrent(sessionId, authority)) return false
    this.parts.streaming.flush(sessionId)
    return this.parts.windows.setLatest(sessionId, rows, moreBeyondWindow)
  }
  latestMessageWindowNeedsBridge = (sessionId: string, page: readonly MessageRow[], more: boolean): boolean =>
    this.parts.windows.needsBridge(sessionId, page, more)
  mergeMessages = (sessionId: string, rows: readonly MessageRow[]): void => this.parts.windows.merge(sessionId, rows)
  mergeEarlierMessages = (sessionId: string, rows: readonly MessageRow[], before?: string): boolean =>
    this.parts.windows.mergeEarlier(sessionId, rows, before)
  removeMessages = (sessionId: string, ids: readonly string[]): void => this.parts.windows.remove(sessionId, ids)
  invalidateSessionMessageWindow(sessionId: string): void {
    this.generations.set(sessionId, (this.generations.get(sessionId) ?? 0) + 1)
    this.parts.streaming.forget(sessionId)
    this.parts.windows.drop(sessionId)
  }

  // What the session waits for and does

  getPendingInteractions = (sessionId: string): readonly PendingInteraction[] => this.parts.interactions.get(sessionId)
  setPendingInteractions = (sessionId: string, list: readonly PendingInteraction[]): void =>
    this.parts.interactions.set(sessionId, list)
  dismissInteraction = (sessionId: string, requestId: string, revision?: number): void =>
    this.parts.interactions.dismiss(sessionId, requestId, revision)
  getRunStatus = (sessionId: string) => this.parts.runs.get(sessionId)
  getLiveActivity = (sessionId: string) => this.parts.runs.activityOf(sessionId)

  getInputProjection = (sessionId: string): InputProjection | null =>
    this.parts.projections.get(sessionId)?.projection ?? null
  captureInputProjectionAuthorityEpoch = (sessionId: string): number =>
    this.parts.projections.get(sessionId)?.epoch ?? 0
  /** False when the queue was changed since the read began. */
  setInputProjectionIfCurrent(sessionId: string, projection: InputProjection, authorityEpoch: number): boolean {
    if (this.captureInputProjectionAuthorityEpoch(sessionId) !== authorityEpoch) return false
    this.setInputProjection(sessionId, projection)
    return true
  }
  setInputProjection(sessionId: string, projection: InputProjection | null): void {
    const { core, projections } = this.parts
    const held = projections.get(sessionId)
    projections.set(sessionId, { projection, epoch: (held?.epoch ?? 0) + 1 })
    if (!deepValueEqual(held?.projection ?? null, projection)) core.emit()
  }
  getGoalStatus = (sessionId: string): GoalStatus | null => this.parts.goals.get(sessionId) ?? null
  setGoalStatus(sessionId: string, status: GoalStatus | null): void {
    if (deepValueEqual(this.getGoalStatus(sessionId), status)) return
    this.parts.goals.set(sessionId, status)
    this.parts.core.emit()
  }

  // Computers and accounts

  applyRemotePush = (deviceId: string, channel: string, data: unknown): void =>
    applyRemotePush(this.parts, deviceId, channel, data)

  removeDevice(deviceId: string): void {
    this.batch(() => {
      for (const sessionId of this.parts.lists.removeDevice(deviceId)) this.forgetSession(sessionId)
    })
  }
  /** Nothing streams from a computer that is away. */
  markDevicesOffline(deviceIds: readonly string[]): void {
    this.batch(() => {
      this.parts.lists.markOffline(deviceIds)
      for (const { id, deviceLinkDeviceId } of this.getSessions()) {
        if (!deviceIds.includes(deviceLinkDeviceId ?? '')) continue
        this.parts.streaming.finish(id)
        this.parts.runs.setRunning(id, false)
      }
    })
  }
  clear(): void {
    const { core, goals, interactions, lists, projections, runs, streaming, windows } = this.parts
    this.batch(() => {
      for (const sessionId of this.entered) this.generations.set(sessionId, (this.generations.get(sessionId) ?? 0) + 1)
      this.entered.clear()
      streaming.clear()
      windows.clear()
      interactions.clear()
      runs.clear()
      projections.clear()
      goals.clear()
      lists.clear()
      core.bumpHomeStatus()
    })
  }

  private forgetSession(sessionId: string): void {
    const { goals, interactions, projections, runs, streaming, windows } = this.parts
    this.entered.delete(sessionId)
    this.generations.set(sessionId, (this.generations.get(sessionId) ?? 0) + 1)
    streaming.forget(sessionId)
    windows.drop(sessionId)
    interactions.forget(sessionId)
    runs.forget(sessionId)
    projections.delete(sessionId)
    goals.delete(sessionId)
  }
}

export const remoteSessionStore = new RemoteSessionStore()

// Another account must never see what the last one left.
let ownerKey = getMobileAuthOwner().accountKey
subscribeMobileAuthOwner(() => {
  const { accountKey } = getMobileAuthOwner()
  if (accountKey === ownerKey) return
  ownerKey = accountKey
  remoteSessionStore.clear()
})
