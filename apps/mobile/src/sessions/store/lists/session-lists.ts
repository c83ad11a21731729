/*
 * Merges what each computer lists into one array in which a session appears once. Full lists,
 * cached lists and upserts are stored per computer and followed by a recompute, which picks a row
 * per session, applies title previews, reuses equal rows and derives the visible and home lists.
 * Patches of fast-moving fields skip the recompute and replace a single row. The phone's pending
 * writes are consulted when lists and upserts come in, so that a host's older answer does not undo
 * them.
 */
import type { SessionPatch, SessionRecord } from 'tamber-shared/records'
import { buildDeviceIdentity, resolveCanonicalDeviceId } from '@/labels/computers/device-identity'
import { readFitting, readNumber } from '@/lib/read-record'
import { readSession } from '../read-session'
import { sameElementRefs } from '../record-equality'
import {
  type DeviceSessionList,
  isListedSource,
  type RemoteSession,
  remoteSessionEqual,
  remoteSessionListsEqual,
  USAGE_FIELDS,
} from '../remote-session'
import type { SessionParts } from '../session-parts'
import { keepPendingFields, mergeDeviceList, preserveSessionRuntimeFields, stampSession } from './device-list-merge'
import { HomeSessions } from './home-sessions'
import { createPendingWriteTracker } from './session-meta-writes'
import { TitlePreviews } from './title-previews'

/** Patches of these alone reach no list and no home row. */
const SESSION_PATCH_QUIET_FIELDS = new Set<string>(USAGE_FIELDS)
/** Patches of these alone, as they come many times in a turn, change one row and nothing around it. */
const SESSION_PATCH_ROW_FIELDS = new Set<string>([
  ...USAGE_FIELDS,
  '_count',
  'activeTurnStartedAt',
  'lastActivityAt',
  'preview',
  'title',
  'updatedAt',
  'userSendAt',
])

type Needs = Pick<SessionParts, 'core' | 'directory' | 'epochs' | 'followUps' | 'notices' | 'pendingWrites' | 'removal'>

/** The sessions of all computers, each once, kept by reference while nothing about them changes. */
export class SessionLists {
  private readonly parts: Needs
  /**
   * What recompute starts from; the rows by id, the listing computers and the arrays below are
   * derived from it.
   */
  private readonly devices = new Map<string, DeviceSessionList>()
  private readonly byId = new Map<string, RemoteSession>()
  /**
   * The computer whose list supplied the chosen row, which can differ from that row's
   * canonicalDeviceId.
   */
  private readonly listingDevices = new Map<string, string>()
  private readonly home = new HomeSessions()
  private readonly titles = new TitlePreviews()
  /** Computers whose own list has come, and those that were away since. */
  private readonly listed = new Set<string>()
  private readonly offline = new Set<string>()
  /**
   * Kept apart from the real pending writes, so hiding a row does not affect how incoming lists
   * merge.
   */
  private removalPreviews = createPendingWriteTracker()
  private all: readonly RemoteSession[] = []
  private visible: readonly RemoteSession[] = []

  constructor(parts: Needs) {
    this.parts = parts
  }

  getSessions = (): readonly RemoteSession[] => this.all
  getVisibleSessions = (): readonly RemoteSession[] => this.visible
  getHomeSessions = (): readonly RemoteSession[] => this.home.get()
  getSession = (sessionId: string): RemoteSession | undefined => this.byId.get(sessionId)
  getSessionDeviceId = (sessionId: string): string | undefined => this.listingDevices.get(sessionId)
  deviceList = (deviceId: string): DeviceSessionList | undefined => this.devices.get(deviceId)

  setDeviceSessions(deviceId: string, deviceName: string, records: readonly SessionRecord[]): void {
    const { notices, pendingWrites } = this.parts
    // Histories are asked for with a first list and with the first one after an absence, not with
    // the lists in between.
    if (!this.listed.has(deviceId) || this.offline.has(deviceId)) {
      this.listed.add(deviceId)
      this.offline.delete(deviceId)
      notices.requestPrefetch(deviceId)
    }
    const previous = this.devices.get(deviceId)
    const rows = readFitting(records, readSession).map((row) => stampSession(row, deviceId, deviceName))
    const sessions = mergeDeviceList(previous?.sessions ?? [], rows, pendingWrites)
    // A repeated list stops here, without a recompute or an emit.
    if (previous?.deviceName === deviceName && remoteSessionListsEqual(previous.sessions, sessions)) return
    this.store({ deviceId, deviceName, sessions })
  }

  /** What was known of the computer at an earlier run, until its own list comes. */
  hydrateDeviceSessionsIfEmpty(deviceId: string, deviceName: string, records: readonly SessionRecord[]): void {
    const { epochs, pendingWrites } = this.parts
    // A moved epoch means that something was removed there, and the cache could bring it back.
    if (!deviceId || records.length === 0 || this.listed.has(deviceId) || epochs.has(deviceId)) return
    const current = this.devices.get(deviceId) ?? { deviceId, deviceName, sessions: [] }
    // Rows that an upsert brought before the cache stay in front and win over their cached copies.
    const known = new Set(current.sessions.map((row) => row.id))
    const seeded = readFitting(records, readSession)
      .filter((row) => !known.has(row.id) && pendingWrites.pendingFields(row.id).length === 0)
      .map((row) => ({ ...stampSession(row, deviceId, current.deviceName), cacheSeeded: true }))
    this.store({ ...current, sessions: [...current.sessions, ...seeded] })
  }

  upsertDeviceSession(deviceId: string, givenName: string, given: SessionRecord): void {
    const record = readSession(given)
    if (!record) return
    const { pendingWrites, directory } = this.parts
    const list = this.devices.get(deviceId)
    // A task that was opened by its address brings no name of its computer.
    const known = directory.getDeviceIdentity().find((device) => device.deviceId === deviceId)
    // An empty name counts as missing, which is why this falls through with || and not ??.
    const deviceName = givenName || list?.deviceName || known?.name || ''
    const previous = list?.sessions.find((row) => row.id === record.id)
    // Its removal is still being written, so a row that the phone no longer holds must not return.
    if (!previous && pendingWrites.pendingFields(record.id).includes('status')) return
    let row = stampSession(record, deviceId, deviceName)
    if (previous) row = preserveSessionRuntimeFields(keepPendingFields(row, previous, pendingWrites), previous)
    // Equal content is not enough to stop: a row further down still has to move to the front.
    const isUnchanged = previous && list?.deviceName === deviceName && list.sessions[0] === previous
    if (isUnchanged && remoteSessionEqual(row, previous)) return
    const others = list?.sessions.filter((other) => other.id !== record.id) ?? []
    this.store({ deviceId, deviceName, sessions: [row, ...others] })
  }

  applySessionPatch(deviceId: string, sessionId: string, patch: SessionPatch): void {
    const { epochs, notices, removal } = this.parts
    const isRemoval = patch.status === 'deleted' || patch.status === 'archived'
    // Moved before the row is looked up, so that lists asked for earlier go stale even if the
    // phone does not hold this session.
    if (isRemoval) epochs.bump(deviceId)
    const list = this.devices.get(deviceId)
    const row = list?.sessions.find((candidate) => candidate.id === sessionId)
    if (!list || !row) {
      if (isRemoval) notices.tellRemoved(deviceId, sessionId)
      // Both cases change which sessions belong in the list, and without a row only a new list can
      // settle that.
      if (isRemoval || patch.status === 'active') notices.requestReseed(deviceId)
      return
    }
    if (isRemoval) {
      // Set directly, as store() would recompute before the cleanup below has run.
      this.devices.set(deviceId, { ...list, sessions: list.sessions.filter((other) => other !== row) })
      removal.cleanupRemovedSession(deviceId, sessionId, patch.status === 'deleted')
      this.recompute()
      // Told after the recompute, so that listeners find the new lists in place.
      notices.tellRemoved(deviceId, sessionId)
      return
    }
    // If the patched row cannot be read at all, the old one stands and the next check ends the
    // call.
    const merged: RemoteSession = readSession({ ...row, ...patch }) ?? row
    if (remoteSessionEqual(merged, row)) return
    this.devices.set(deviceId, { ...list, sessions: list.sessions.map((other) => (other === row ? merged : other)) })
    const fields = Object.keys(patch)
    // A patch of preview and updatedAt takes this short way; one that also carries pinnedAt goes
    // through recompute.
    if (fields.every((field) => SESSION_PATCH_ROW_FIELDS.has(field))) {
      const isQuiet = fields.every((field) => SESSION_PATCH_QUIET_FIELDS.has(field))
      // If another computer's row was chosen for this session, the patch is stored but does not
      // show.
      if (this.listingDevices.get(sessionId) === deviceId) this.replaceRow(merged, isQuiet)
      this.parts.core.emit()
      return
    }
    this.recompute()
    // Compared with the row from before the patch, because the merged one already holds the new
    // time.
    if (historyTurnEnded(row, patch)) notices.requestPrefetch(deviceId, sessionId)
    // An unpin has to be explicit: a patch that merely lacks pinnedAt does not count.
    if (row.pinnedAt != null && Object.hasOwn(patch, 'pinnedAt') && patch.pinnedAt == null)
      notices.requestReseed(deviceId)
  }

  /** Hides the session from the lists until the returned function is called; everything else still knows it. */
  beginSessionListRemovalPreview(sessionId: string): () => void {
    const release = this.removalPreviews.track(sessionId, ['status'])
    const show = () => {
      this.deriveShownLists()
      this.parts.core.emit()
    }
    show()
    return () => {
      release()
      show()
    }
  }

  setPendingTitlePreview(sessionId: string, title: string): void {
    this.titles.set(sessionId, title)
    // A title set before its session is listed waits for the recompute that brings the row.
    if (this.byId.has(sessionId)) this.recompute()
  }
  clearPendingTitlePreview(sessionId: string): void {
    if (this.titles.delete(sessionId) && this.byId.has(sessionId)) this.recompute()
  }

  renameDevice(deviceId: string, deviceName: string): void {
    const list = this.devices.get(deviceId)
    if (!list || list.deviceName === deviceName) return
    // The name stands on the list and on its rows, so both are rewritten.
    this.store({ deviceId, deviceName, sessions: list.sessions.map((row) => stampSession(row, deviceId, deviceName)) })
  }

  /** Its next list is like a first one. */
  noteOffline(deviceIds: Iterable<string>): void {
    for (const deviceId of deviceIds) this.offline.add(deviceId)
  }
  /**
   * Does not recompute: the computer's rows stay in the derived lists until the caller has that
   * done. The result tells whether a list was held.
   */
  dropDevice(deviceId: string): boolean {
    this.listed.delete(deviceId)
    this.offline.delete(deviceId)
    return this.devices.delete(deviceId)
  }
  forgetTitlePreview(sessionId: string): boolean {
    return this.titles.delete(sessionId)
  }
  /** Its computer is gone, whatever the lists said last. */
  forgetListingDevice(sessionId: string): void {
    this.listingDevices.delete(sessionId)
  }

  clear(): void {
    this.devices.clear()
    this.listed.clear()
    this.offline.clear()
    this.titles.clear()
    this.removalPreviews = createPendingWriteTracker()
    this.byId.clear()
    this.listingDevices.clear()
    this.all = []
    // Comes last, since it filters the emptied array with the renewed previews. It can move the
    // home version but does not emit.
    this.deriveShownLists()
  }

  recompute(): void {
    const { core, followUps } = this.parts
    // Read before anything changes: the follow-ups compare it with the new state to find sessions
    // that have just become schedule runs.
    const before = followUps.captureRetention(this.all)
    const entries = this.listOnce()
    this.listingDevices.clear()
    const all = entries.map(({ row, deviceId }) => {
      this.listingDevices.set(row.id, deviceId)
      return this.keepEqualRow(this.titles.apply(row))
    })
    // The same rows in the same order keep the old array, so its readers see no change.
    const isSame = sameElementRefs(all, this.all)
    if (!isSame) this.all = all
    // Cleared only now, because keepEqualRow compares with the rows of the last run that are held
    // here.
    this.byId.clear()
    for (const row of this.all) this.byId.set(row.id, row)
    if (!isSame) this.deriveShownLists()
    followUps.listsChanged(before)
    core.emit()
  }

  private store(list: DeviceSessionList): void {
    this.devices.set(list.deviceId, list)
    this.recompute()
  }

  /** Each session once: a computer of the account knows it better than an id that nobody knows any more. */
  private listOnce(): { row: RemoteSession; deviceId: string; isKnown: boolean }[] {
    // While this is null, each id is its own canonical id and no computer counts as known, so the
    // first list with a session wins.
    const { identities } = this.parts.directory
    const names = [...this.devices.values()].map(({ deviceId, deviceName }) => ({ deviceId, name: deviceName }))
    const identity = identities && buildDeviceIdentity(identities, names)
    const entries = new Map<string, { row: RemoteSession; deviceId: string; isKnown: boolean }>()
    for (const { deviceId, deviceName, sessions } of this.devices.values()) {
      const canonicalDeviceId = identity ? resolveCanonicalDeviceId(deviceId, deviceName, identity) : deviceId
      const isKnown = identity?.knownDeviceIds.has(deviceId) ?? false
      for (const session of sessions) {
        const held = entries.get(session.id)
        // If the unknown 'old' and the known 'new' both list 's', 'new' replaces 'old' when it
        // comes second and stays when it came first. Between equals the earlier one stays.
        if (held && (!isKnown || held.isKnown)) continue
        const row = session.canonicalDeviceId === canonicalDeviceId ? session : { ...session, canonicalDeviceId }
        // Replacing an entry keeps its place in the Map, so the order of sessions does not shift
        // with the winner.
        entries.set(session.id, { row, deviceId, isKnown })
      }
    }
    return [...entries.values()]
  }

  private keepEqualRow(row: RemoteSession): RemoteSession {
    const before = this.byId.get(row.id)
    if (before && remoteSessionEqual(before, row)) return before
    // Reached for new rows as well as changed ones.
    this.parts.core.notePreviewChange(row.id)
    return row
  }

  private replaceRow(merged: RemoteSession, isQuiet: boolean): void {
    const current = this.byId.get(merged.id)
    if (!current) return
    // The canonical id is added when the lists are derived, so the stored row may lack it; it is
    // taken from the row now shown.
    const candidate = this.titles.apply({ ...merged, canonicalDeviceId: current.canonicalDeviceId })
    if (!remoteSessionEqual(candidate, current)) {
      // Other rows keep their references, and the changed one keeps its position even if its times
      // moved.
      this.all = this.all.map((row) => (row === current ? candidate : row))
      this.byId.set(merged.id, candidate)
      if (!isQuiet) this.parts.core.notePreviewChange(merged.id)
      this.deriveShownLists()
    }
    // Runs even when the shown row stayed equal, but not for patches of figures alone.
    if (!isQuiet) this.parts.followUps.placeLiveRows([candidate])
  }

  private deriveShownLists(): void {
    const visible = this.all.filter(
      (row) => isListedSource(row) && this.removalPreviews.pendingFields(row.id).length === 0,
    )
    if (!sameElementRefs(visible, this.visible)) this.visible = visible
    // A change of totals makes a new visible array but equal home rows, so the home version stays.
    if (this.home.reconcile(this.visible)) this.parts.core.bumpHomeStatusVersion()
  }
}

/** The host says that a turn has ended since the row was read. */
export function historyTurnEnded(session: RemoteSession, patch: SessionPatch): boolean {
  const ended = readNumber(patch.lastTurnEndedAt)
  // A row without a readable time counts as 0: an end at 5 is news to it, and a later patch with 4
  // is not.
  return ended !== null && ended > (readNumber(session.lastTurnEndedAt) ?? 0)
}
