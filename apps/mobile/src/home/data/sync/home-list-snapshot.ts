import type { SessionRecord } from 'tamber-shared/records'
import { byteLength } from 'tamber-shared/reliable-frames'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { type Clock, systemClock } from '@/lib/clock'
import { groupBy } from '@/lib/group-by'
import { asRecord, parseJson, readName } from '@/lib/read-record'
import { keyValueStore } from '@/platform/storage/key-value-store'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { sessionActivityAt } from '../tasks/session-activity'
import { compareSessionListStrings } from '../tasks/session-list-collator'
import { cachedHomeSession } from './cached-home-session'

const KEY_PREFIX = 'zqt.mobileHomeListCache.v2.'
const LEGACY_KEY = 'zqt.mobileHomeListCache.v1'
export const MAX_CACHED_HOME_DEVICES = 8
export const MAX_CACHED_HOME_SESSIONS_PER_DEVICE = 100
export const MAX_CACHED_HOME_LIST_BYTES = 524_288
/** Tried in turn until the text is small enough. */
const SESSION_CAPS = [MAX_CACHED_HOME_SESSIONS_PER_DEVICE, 40, 15]
const PERSIST_DELAY_MS = 1_200

/** The tasks of one computer as the home showed them last. */
export interface CachedHomeDevice {
  deviceId: string
  deviceName: string
  sessions: SessionRecord[]
}

/** Moves with every clear: what was gathered before must not be stored after. */
let clears = 0
let pendingSessions: (() => readonly RemoteSession[]) | null = null
let timer: ReturnType<Clock['setTimeout']> | null = null

const ignore = () => undefined

export async function getCachedHomeListSnapshot(userId: string): Promise<CachedHomeDevice[]> {
  const stored = userId.trim() ? keyValueStore.getItem(KEY_PREFIX + userId) : null
  // Asked for after the list: home waits for that, and it would wait for this.
  void keyValueStore.removeItem(LEGACY_KEY).catch(ignore)
  const text = await stored?.catch(() => null)
  const devices = asRecord(parseJson(text ?? ''))?.devices
  return Array.isArray(devices) ? normalizeDevices(devices, MAX_CACHED_HOME_SESSIONS_PER_DEVICE) : []
}

export async function cacheHomeListSnapshot(userId: string, sessions: readonly RemoteSession[]): Promise<void> {
  if (!userId.trim()) return
  const key = KEY_PREFIX + userId
  const clearsBefore = clears
  const isCleared = () => clears !== clearsBefore
  const byDevice = groupBy(sessions, ({ deviceLinkDeviceId }) => deviceLinkDeviceId?.trim() ?? '')
  const lists = [...byDevice].map(([deviceId, rows]) => ({
    deviceId,
    deviceName: rows[0]?.deviceLinkDeviceName,
    sessions: rows,
  }))
  for (const cap of SESSION_CAPS) {
    const devices = normalizeDevices(lists, cap)
    if (devices.length === 0) return keyValueStore.removeItem(key).catch(ignore)
    const text = JSON.stringify({ version: 1, updatedAt: Date.now(), devices })
    if (byteLength(text) > MAX_CACHED_HOME_LIST_BYTES) continue
    if (isCleared()) return
    await keyValueStore.setItem(key, text).catch(ignore)
    if (isCleared()) await keyValueStore.removeItem(key).catch(ignore)
    return
  }
}

/** Of several calls within the delay only the last counts; the sessions are read when it is over. */
export function scheduleHomeListSnapshotPersist(
  userId: string,
  getSessions: () => readonly RemoteSession[],
  delayMs: number = PERSIST_DELAY_MS,
  clock: Clock = systemClock,
): void {
  const owner = getMobileAuthOwner()
  pendingSessions = getSessions
  clock.clearTimeout(timer)
  timer = clock.setTimeout(() => {
    timer = null
    const read = pendingSessions
    pendingSessions = null
    // By then the store may hold the tasks of another account.
    if (read && isMobileAuthOwnerCurrent(owner)) void cacheHomeListSnapshot(userId, read())
  }, delayMs)
}

export async function clearCachedHomeListSnapshot(clock: Clock = systemClock): Promise<void> {
  clears += 1
  clock.clearTimeout(timer)
  timer = null
  pendingSessions = null
  const keys = await keyValueStore.getAllKeys().catch(() => [])
  const snapshots = keys.filter((key) => key.startsWith(KEY_PREFIX))
  await keyValueStore.multiRemove([...snapshots, LEGACY_KEY]).catch(ignore)
}

/** The most recent tasks of the most recent computers; records that make no sense are left out. */
function normalizeDevices(values: readonly unknown[], sessionCap: number): CachedHomeDevice[] {
  const newestFirst = (a: SessionRecord, b: SessionRecord) =>
    compareSessionListStrings(sessionActivityAt(b), sessionActivityAt(a))
  const devices = values.flatMap((value) => {
    const record = asRecord(value)
    const deviceId = readName(record?.deviceId)?.trim()
    if (!record || !deviceId) return []
    const rows = Array.isArray(record.sessions) ? record.sessions.flatMap((row) => cachedHomeSession(row) ?? []) : []
    const sessions = [...new Map(rows.map((row) => [row.id, row])).values()].sort(newestFirst).slice(0, sessionCap)
    return sessions.length > 0
      ? [{ deviceId, deviceName: readName(record.deviceName)?.trim() || deviceId, sessions }]
      : []
  })
  const first = ({ sessions }: CachedHomeDevice) => sessions[0] as SessionRecord
  return devices.sort((a, b) => newestFirst(first(a), first(b))).slice(0, MAX_CACHED_HOME_DEVICES)
}
