import { createPersistedValue, parseVersioned } from '@/lib/persisted-value'
import { asRecord } from '@/lib/read-record'
import { keyValueStore } from '@/platform/key-value-store'
import type { MobileHistoryAnchor } from './history-anchor'

export interface SavedReadingPosition {
  anchor: MobileHistoryAnchor
  atEnd: boolean
}
type Positions = Readonly<Record<string, SavedReadingPosition>>

const VERSION = 1
const MAX_CONVERSATIONS = 200
const WRITE_AFTER_MS = 500

const isPosition = (value: unknown): value is SavedReadingPosition => {
  const record = asRecord(value)
  return typeof record?.atEnd === 'boolean' && typeof asRecord(record.anchor)?.key === 'string'
}

const saved = createPersistedValue<Positions>({
  storage: keyValueStore,
  key: 'zephyn.mobile.reading-positions',
  fallback: {},
  parse: (text) =>
    parseVersioned(text, VERSION, ({ positions }) =>
      Object.fromEntries(
        Object.entries(asRecord(positions) ?? {}).filter((entry): entry is [string, SavedReadingPosition] =>
          isPosition(entry[1]),
        ),
      ),
    ),
  serialize: (positions) => JSON.stringify({ version: VERSION, positions }),
})
void saved.hydrate()

const fresh = new Map<string, SavedReadingPosition>()
let isWriting = false

export const readReadingPosition = (conversation: string): SavedReadingPosition | undefined =>
  fresh.get(conversation) ?? saved.get()[conversation]

/** Called on every scroll; the disk hears of it once the finger rests. */
export function saveReadingPosition(conversation: string, position: SavedReadingPosition): void {
  fresh.delete(conversation)
  fresh.set(conversation, position)
  if (isWriting) return
  isWriting = true
  setTimeout(() => {
    isWriting = false
    const entries = Object.entries(saved.get()).filter(([key]) => !fresh.has(key))
    void saved.set(Object.fromEntries([...entries, ...fresh].slice(-MAX_CONVERSATIONS))).catch(() => undefined)
  }, WRITE_AFTER_MS)
}
