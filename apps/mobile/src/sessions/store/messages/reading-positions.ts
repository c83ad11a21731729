import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { createPersistedValue, parseVersioned } from '@/lib/persisted-value'
import { asRecord, readFitting, readText } from '@/lib/read-record'
import { appState } from '@/platform/device/app-state'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { recentTaskKey } from '@/ui/navigation/recent-task-key'

/** Conversations of which the place is known, those that were opened last. */
const MAX_READING_POSITIONS = 8

interface Place {
  device: string
  session: string
  /** Whatever the list that shows the conversation finds its way back by. */
  value?: unknown
}
interface SavedPlaces {
  accountKey: string
  places: readonly Place[]
}
export interface ReadingPosition {
  read(): unknown
  write(value: unknown): void
}

const VERSION = 2
const WRITE_AFTER_MS = 500
const NOTHING: SavedPlaces = { accountKey: '', places: [] }

function readPlace(entry: unknown): Place | null {
  const record = asRecord(entry)
  const [device, session] = [readText(record?.device), readText(record?.session)]
  return record && device !== null && session !== null ? { device, session, value: record.value } : null
}

/** The app may be closed in between. */
const saved = createPersistedValue<SavedPlaces>({
  storage: keyValueStore,
  key: 'zephyn.mobile.reading-positions',
  fallback: NOTHING,
  parse: (text) =>
    parseVersioned(text, VERSION, ({ accountKey, places }) => ({
      accountKey: readText(accountKey) ?? '',
      places: readFitting(places, readPlace),
    })),
  serialize: (places) => JSON.stringify({ version: VERSION, ...places }),
})
void saved.hydrate()

let owner = getMobileAuthOwner()
/** In the order of their last use. */
let places = new Map<string, Place>()
let saving: ReturnType<typeof setTimeout> | undefined

const keyOf = ({ device, session }: Place) => recentTaskKey({ deviceId: device, sessionId: session })
const savedPlaces = () => (saved.get().accountKey === owner.accountKey ? saved.get().places : [])
const store = (next: SavedPlaces) => void saved.set(next).catch(() => undefined)

/** On every scroll the place changes; the disk hears of it once the finger rests. */
function saveSoon(): void {
  saving ??= setTimeout(save, WRITE_AFTER_MS)
}
function save(): void {
  clearTimeout(saving)
  saving = undefined
  if (!isMobileAuthOwnerCurrent(owner)) return
  const others = savedPlaces().filter((place) => !places.has(keyOf(place)))
  const read = [...places.values()].filter(({ value }) => value !== undefined)
  store({ accountKey: owner.accountKey, places: [...others, ...read].slice(-MAX_READING_POSITIONS) })
}
// It may be closed before that.
appState.subscribe(() => {
  if (saving !== undefined) save()
})

/**
 * Where the signed-in account was reading a conversation. What was taken before another account signed in, or before the
 * place was given up, reads and writes nothing any more.
 */
export function messageReadingPosition(device: string, session: string): ReadingPosition {
  const current = getMobileAuthOwner()
  if (current !== owner) {
    owner = current
    places = new Map()
  }
  const key = keyOf({ device, session })
  const place = places.get(key) ?? { device, session }
  places.delete(key)
  places.set(key, place)
  for (const oldest of places.keys()) {
    if (places.size <= MAX_READING_POSITIONS) break
    places.delete(oldest)
  }
  const isHeld = () => isMobileAuthOwnerCurrent(current) && places.get(key) === place
  return {
    read: () => (isHeld() ? (place.value ?? savedPlaces().find((other) => keyOf(other) === key)?.value) : undefined),
    write(value) {
      if (!isHeld()) return
      place.value = value
      saveSoon()
    },
  }
}

/** Without a computer on all of them, without a session of all sessions. */
export function clearMessageReadingPositions(device?: string, session?: string): void {
  const isOther = (place: Place) =>
    (device !== undefined && place.device !== device) || (session !== undefined && place.session !== session)
  places = new Map([...places].filter(([, place]) => isOther(place)))
  const { accountKey, places: held } = saved.get()
  const left = held.filter(isOther)
  if (left.length < held.length) store(left.length > 0 ? { accountKey, places: left } : NOTHING)
}
