/*
 * Keeps one list of sessions per computer and derives from them a single list, a visible list and
 * an index by id. Each change writes to the computer's list first and then goes through
 * recompute(), which reuses old rows and arrays where nothing differs, so that readers can compare
 * by reference. Full lists from a host replace what was there, while cached rows fill in only
 * before such a list has come. Epochs let whoever asks for a list find out whether a removal
 * happened while it was on its way.
 */
import type { SessionPatch, SessionRecord } from 'tamber-shared/records'
import { Listeners } from '@/lib/listeners'
import { sameElementRefs, shallowRecordEqual } from './record-equality'
import type { StoreCore } from './store-core'

/** A session as its computer lists it, with what the phone knows beside it. */
export interface RemoteSession extends SessionRecord {
  deviceLinkDeviceId?: string
  deviceLinkDeviceName?: string
  /** The phone created it and the host may not list it yet. */
  pendingLocalCreation?: boolean
  /** From the list that was kept of an earlier run. */
  cacheSeeded?: boolean
}

interface DeviceList {
  deviceId: string
  deviceName: string
  sessions: RemoteSession[]
}

/**
 * Left out of getVisibleSessions() alone; getSessions() and get() still return them.
 */
const HIDDEN_SOURCES = new Set(['side-chat', 'bot'])

/** The sessions of all computers, each once, kept by reference while nothing about them changes. */
export class SessionLists {
  private readonly core: StoreCore
  /**
   * Insertion order matters: when two computers list the same id, the one that was added first
   * supplies the row.
   */
  private readonly devices = new Map<string, DeviceList>()
  private readonly byId = new Map<string, RemoteSession>()
  /**
   * Computers whose own list has arrived; going offline or being removed takes them out again.
   */
  private readonly listed = new Set<string>()
  /** Moves when a session or computer goes: a list that was asked for before must not bring it back. */
  private readonly mutationEpochs = new Map<string, number>()
  private readonly reseedHandlers = new Map<string, Listeners>()
  readonly removed = new Listeners<[deviceId: string, sessionId: string]>()
  private mutationCounter = 0
  private baseEpoch = 0
  private all: RemoteSession[] = []
  private visible: RemoteSession[] = []

  constructor(core: StoreCore) {
    this.core = core
  }

  getSessions = (): readonly RemoteSession[] => this.all
  getVisibleSessions = (): readonly RemoteSession[] => this.visible
  get = (sessionId: string): RemoteSession | undefined => this.byId.get(sessionId)
  deviceName = (deviceId: string): string => this.devices.get(deviceId)?.deviceName ?? ''
  deviceOf = (sessionId: string): string | undefined => this.byId.get(sessionId)?.deviceLinkDeviceId

  /**
   * Take this before asking for a list and test it with isEpochCurrent() before calling set(),
   * which does not look at epochs itself.
   */
  captureEpoch(deviceId: string): number {
    return this.mutationEpochs.get(deviceId) ?? this.baseEpoch
  }
  isEpochCurrent(deviceId: string, epoch: number): boolean {
    return this.captureEpoch(deviceId) === epoch
  }

  set(deviceId: string, deviceName: string, rows: readonly SessionRecord[]): void {
    const previous = this.devices.get(deviceId)
    // Marked even when the rows turn out equal below, because from here on cached rows must not be
    // added.
    this.listed.add(deviceId)
    const incoming = rows.map((row) => stamp(row, deviceId, deviceName))
    const known = new Set(incoming.map((row) => row.id))
    // What the phone just made stays until the host lists it.
    const local = previous?.sessions.filter((row) => row.pendingLocalCreation && !known.has(row.id)) ?? []
    // With A just created here and the host listing B and C, the result is A, B, C; once the host
    // lists A too, its row replaces the local one.
    const sessions = [...local, ...incoming]
    if (previous?.deviceName === deviceName && sameRows(previous.sessions, sessions)) return
    this.devices.set(deviceId, { deviceId, deviceName, sessions: keepEqualRows(previous?.sessions, sessions) })
    this.recompute()
  }

  hydrateIfEmpty(deviceId: string, deviceName: string, rows: readonly SessionRecord[]): void {
    // A removal also blocks the cache, which could still contain the removed session. Rows that
    // are there already, such as one created on the phone, do not block it and keep their place
    // before the seeded ones.
    if (!deviceId || rows.length === 0 || this.listed.has(deviceId) || this.mutationEpochs.has(deviceId)) return
    const current = this.devices.get(deviceId)
    const known = new Set(current?.sessions.map((row) => row.id))
    const seeded = rows
      .filter((row) => !known.has(row.id))
      .map((row) => ({ ...stamp(row, deviceId, current?.deviceName ?? deviceName), cacheSeeded: true }))
    this.devices.set(deviceId, {
      deviceId,
      deviceName: current?.deviceName ?? deviceName,
      sessions: [...(current?.sessions ?? []), ...seeded],
    })
    this.recompute()
  }

  upsert(deviceId: string, deviceName: string, row: RemoteSession): void {
    const others = this.devices.get(deviceId)?.sessions.filter((other) => other.id !== row.id) ?? []
    // The row moves to the front and replaces an older one with its id. The computer does not
    // count as listed by this, so cached rows may still join.
    this.devices.set(deviceId, { deviceId, deviceName, sessions: [stamp(row, deviceId, deviceName), ...others] })
    this.recompute()
  }

  /** True when the session left the list. */
  patch(deviceId: string, sessionId: string, patch: SessionPatch): boolean {
    const isRemoval = patch.status === 'deleted' || patch.status === 'archived'
    // Comes before the lookup, so that a removal of an unknown session also outdates a list that
    // is still on its way.
    if (isRemoval) this.bumpEpoch(deviceId)
    const list = this.devices.get(deviceId)
    const row = list?.sessions.find((candidate) => candidate.id === sessionId)
    if (!list || !row) {
      if (isRemoval) this.removed.emit(deviceId, sessionId)
      // A status for a session that is not in the list suggests that the list is behind, so a
      // fresh one is asked for.
      if (patch.status !== undefined) this.requestReseed(deviceId)
      return false
    }
    if (isRemoval) {
      list.sessions = list.sessions.filter((candidate) => candidate !== row)
      this.recompute()
      // Emitted after recompute(), so listeners already see the lists without this computer's row.
      this.removed.emit(deviceId, sessionId)
      return true
    }
    const merged = { ...row, ...patch }
    if (shallowRecordEqual(row, merged)) return false
    list.sessions = list.sessions.map((candidate) => (candidate === row ? merged : candidate))
    this.recompute()
    // Counts only if the patch itself carries an empty pinnedAt for a row that was pinned; a patch
    // without that key leaves the pin alone.
    if (row.pinnedAt && Object.hasOwn(patch, 'pinnedAt') && !patch.pinnedAt) this.requestReseed(deviceId)
    return false
  }

  removeDevice(deviceId: string): string[] {
    this.bumpEpoch(deviceId)
    this.listed.delete(deviceId)
    const gone = this.devices.get(deviceId)?.sessions.map((row) => row.id) ?? []
    if (!this.devices.delete(deviceId)) return []
    this.recompute()
    // Names just the sessions that are gone altogether: one that another computer also lists is
    // still in byId after the recompute.
    return gone.filter((sessionId) => !this.byId.has(sessionId))
  }

  markOffline(deviceIds: readonly string[]): void {
    // The rows stay on screen; only the mark goes, so cached rows may be added again if no removal
    // was noted.
    for (const deviceId of deviceIds) this.listed.delete(deviceId)
  }

  registerReseedHandler(deviceId: string, handler: () => void): () => void {
    const handlers = this.reseedHandlers.get(deviceId) ?? new Listeners()
    this.reseedHandlers.set(deviceId, handlers)
    return handlers.add(handler)
  }
  requestReseed(deviceId: string): void {
    this.reseedHandlers.get(deviceId)?.emit()
  }

  clear(): void {
    // The new base differs from each epoch handed out before: with the counter at 4 it becomes 5,
    // so a request that captured 0 or 3 is outdated, even for a computer that never had an epoch
    // of its own.
    this.baseEpoch = ++this.mutationCounter
    this.mutationEpochs.clear()
    this.devices.clear()
    this.listed.clear()
    this.recompute()
  }

  private bumpEpoch(deviceId: string): void {
    this.mutationEpochs.set(deviceId, ++this.mutationCounter)
  }

  private recompute(): void {
    const next = new Map<string, RemoteSession>()
    for (const { sessions } of this.devices.values())
      for (const row of sessions) {
        if (next.has(row.id)) continue
        const before = this.byId.get(row.id)
        // An equal row keeps its old object. If the computer that supplied a row goes and another
        // one lists the id as well, the stamp differs and the row counts as changed.
        const kept = before && shallowRecordEqual(before, row) ? before : row
        if (kept !== before) this.core.notePreviewChange(row.id)
        next.set(row.id, kept)
      }
    // Must wait until the loop is done, since the loop compares with the old index.
    this.byId.clear()
    for (const [id, row] of next) this.byId.set(id, row)
    const all = [...next.values()]
    if (!sameElementRefs(all, this.all)) this.all = all
    const visible = all.filter((row) => !HIDDEN_SOURCES.has(row.source as string))
    if (!sameElementRefs(visible, this.visible)) {
      this.visible = visible
      this.core.bumpHomeStatus()
    }
    this.core.emit()
  }
}

const stamp = (row: SessionRecord, deviceLinkDeviceId: string, deviceLinkDeviceName: string): RemoteSession => ({
  ...row,
  deviceLinkDeviceId,
  deviceLinkDeviceName,
})
/**
 * Order counts: the same rows in another order are a change.
 */
const sameRows = (a: readonly RemoteSession[], b: readonly RemoteSession[]) =>
  a.length === b.length && a.every((row, at) => shallowRecordEqual(row, b[at] as RemoteSession))

function keepEqualRows(previous: readonly RemoteSession[] | undefined, rows: RemoteSession[]): RemoteSession[] {
  const before = new Map(previous?.map((row) => [row.id, row]))
  return rows.map((row) => {
    const old = before.get(row.id)
    return old && shallowRecordEqual(old, row) ? old : row
  })
}
