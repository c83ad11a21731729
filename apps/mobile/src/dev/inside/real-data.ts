/*
 * Brings a JSON snapshot of sessions into a computer's store. The loader fetches it and has its
 * outer form checked by normalizeRealDataSnapshot, which throws on a mismatch; the loader turns
 * that, like a failed request, into a warning and null. Seeding then goes through an accepted
 * snapshot record by record, which is why sessions and messages are still typed as unknown until
 * there.
 */
import type { Desktop } from 'computer/desktop'
import type { InteractionRequest, SessionRecord } from 'tamber-shared/records'
import { log } from '@/lib/log'
import { asRecord, readFitting, readName } from '@/lib/read-record'

const SCHEMA = 'zephyn-mobile-visual-realdata-v1'
const TIMEOUT_MS = 10_000

/** Tasks of a real computer, as somebody has written them down. */
export interface RealDataSnapshot {
  device: { deviceId: string; name: string; platform?: string; appVersion?: string }
  sessions: readonly unknown[]
  messagesBySession: Readonly<Record<string, unknown>>
  pendingInteractionsBySession: Readonly<Record<string, unknown>>
}

export function normalizeRealDataSnapshot(value: unknown): RealDataSnapshot {
  // A value that is no record is read as an empty one, so it fails the check below with the same
  // error as a wrong schema.
  const { schema, device: given, sessions, ...record } = asRecord(value) ?? {}
  const device = asRecord(given)
  const [deviceId, name] = [readName(device?.deviceId), readName(device?.name)]
  const messagesBySession = asRecord(record.messagesBySession)
  // Missing pending interactions are no reason to refuse; they become an empty record.
  if (schema !== SCHEMA || !deviceId || !name || !Array.isArray(sessions) || !messagesBySession)
    throw new Error('invalid real data snapshot')
  return {
    device: { ...device, deviceId, name },
    ...{ sessions, messagesBySession },
    pendingInteractionsBySession: asRecord(record.pendingInteractionsBySession) ?? {},
  }
}

/** Null where there is none to be had; the showcase is shown instead. */
export async function loadVisualRealDataSnapshot(url: string): Promise<RealDataSnapshot | null> {
  if (!url) return null
  const limit = new AbortController()
  // Cleared only in the finally block, so the ten seconds cover the reading of the body as well as
  // the wait for the response.
  const timer = setTimeout(() => limit.abort(new Error('Visual snapshot load timed out')), TIMEOUT_MS)
  try {
    const response = await fetch(url, { cache: 'no-store', signal: limit.signal })
    if (!response.ok) throw new Error(`HTTP ${response.status}`)
    // Awaited inside the try, so that broken JSON also ends in the warning and null.
    return normalizeRealDataSnapshot(await response.json())
  } catch (error) {
    log('warn', 'network', '[visualMock] failed to load real data snapshot', { error: String(error) })
    return null
  } finally {
    clearTimeout(timer)
  }
}

/** Gives a new computer what stands in the snapshot. A record that can't be read costs only itself. */
export const seedRealDataStore =
  ({ sessions, messagesBySession, pendingInteractionsBySession }: RealDataSnapshot) =>
  ({ store, files, interactions }: Desktop): void => {
    files.disk.makeFolder(files.root)
    // A session whose entry is missing or no array simply has no rows.
    const rowsOf = (lists: Readonly<Record<string, unknown>>, id: string) =>
      Array.isArray(lists[id]) ? readFitting(lists[id], asRecord) : []
    for (const session of readFitting(sessions, asRecord)) {
      const id = readName(session.id)
      // Messages and interactions are found by the session's id, so without one they are passed
      // over together with it.
      if (!id) continue
      store.saveSession(session as SessionRecord)
      // Only the role is checked; content and the other fields are stored as they came. Taking
      // role out of the row lets the typeof check narrow its type.
      for (const { role, content, ...row } of rowsOf(messagesBySession, id))
        if (typeof role === 'string') store.saveMessage(id, { ...row, role, content })
      // The callback is empty: an answer to a seeded interaction has no further effect through it.
      for (const { request } of rowsOf(pendingInteractionsBySession, id))
        if (asRecord(request)) interactions.ask(id, request as InteractionRequest, () => {})
    }
  }
