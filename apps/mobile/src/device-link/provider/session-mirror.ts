import type { GoalStatus, InputProjection, MessageRow, PendingInteraction } from 'tamber-shared/records'

/** Who may write a session's messages: the open conversation, or, before it was entered, the list. */
export interface SessionMessageAuthority {
  readonly sessionId: string
  readonly generation: number
}
export interface UnenteredSessionMessageAuthority extends SessionMessageAuthority {
  readonly resetEpoch: number
}

/** A session's history as the host lays it out, as far as the link keeps it up to date. */
export interface HistoryView {
  isActive(): boolean
  setActive(active: boolean): void
  getSnapshot(): { ready: boolean; error: unknown }
  refresh(older?: boolean, force?: boolean): Promise<void>
  invalidate(): void
  applyWorkPatch(data: unknown): void
  reset(): void
}

/** What the computers' pushes and recovery write into the phone's copy of their sessions. */
export interface SessionMirror {
  applyRemotePush(deviceId: string, channel: string, data: unknown): void
  invalidateSessionMessageWindow(sessionId: string, deviceId: string): void
  removeDevice(deviceId: string): void
  markDevicesOffline(deviceIds: readonly string[]): void
  requestReseed(deviceId: string): void
  /** From now on every new row of the session arrives by itself; after an interruption some may be missing. */
  noteLiveStreamStarted(sessionId: string): void
  noteLiveStreamInterrupted(sessionId: string): void

  captureInputProjectionAuthorityEpoch(sessionId: string): number
  hasSessionMessageDetailEntered(sessionId: string): boolean
  captureSessionMessageAuthority(sessionId: string): SessionMessageAuthority
  captureUnenteredSessionMessageAuthority(sessionId: string): UnenteredSessionMessageAuthority | null | undefined
  canCommitUnenteredSessionMessageWindow(authority: UnenteredSessionMessageAuthority, deviceId: string): boolean
  /** The same list object until the list changes. */
  getPendingInteractions(sessionId: string): readonly PendingInteraction[]
  latestMessageWindowNeedsBridge(sessionId: string, messages: MessageRow[], moreBeyondWindow: boolean): boolean
  setLatestMessageWindow(
    sessionId: string,
    messages: MessageRow[],
    options: { authority?: SessionMessageAuthority; moreBeyondWindow: boolean },
  ): boolean
  setPendingInteractions(
    sessionId: string,
    interactions: PendingInteraction[],
    options: { finalizeStreaming: boolean; deviceId: string },
  ): void
  setInputProjectionIfCurrent(sessionId: string, projection: InputProjection, authorityEpoch: number): boolean
  setGoalStatus(sessionId: string, status: GoalStatus | null): void
}

export interface HistoryViewRegistry {
  find(deviceId: string, sessionId: string): HistoryView | null | undefined
}

const NO_INTERACTIONS: readonly PendingInteraction[] = []
const nothingMirrored: SessionMirror = {
  applyRemotePush() {},
  invalidateSessionMessageWindow() {},
  removeDevice() {},
  markDevicesOffline() {},
  requestReseed() {},
  noteLiveStreamStarted() {},
  noteLiveStreamInterrupted() {},
  captureInputProjectionAuthorityEpoch: () => 0,
  hasSessionMessageDetailEntered: () => false,
  captureSessionMessageAuthority: (sessionId) => ({ sessionId, generation: 0 }),
  captureUnenteredSessionMessageAuthority: () => null,
  canCommitUnenteredSessionMessageWindow: () => false,
  getPendingInteractions: () => NO_INTERACTIONS,
  latestMessageWindowNeedsBridge: () => false,
  setLatestMessageWindow: () => false,
  setPendingInteractions() {},
  setInputProjectionIfCurrent: () => false,
  setGoalStatus() {},
}
const noHistoryViews: HistoryViewRegistry = { find: () => null }

let sessions: SessionMirror = nothingMirrored
let views: HistoryViewRegistry = noHistoryViews

/**
 * The session store stands above the device link and calls it, so it is handed in here instead of being imported.
 * Returns the function that takes it out again.
 */
export function connectSessionMirror(store: SessionMirror, historyViews: HistoryViewRegistry = noHistoryViews) {
  sessions = store
  views = historyViews
  return () => {
    if (sessions !== store) return
    sessions = nothingMirrored
    views = noHistoryViews
  }
}

export const sessionMirror = (): SessionMirror => sessions
export const historyViews = (): HistoryViewRegistry => views
