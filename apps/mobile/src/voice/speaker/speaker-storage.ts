/*
 * Names the storage places of an account's filter preferences and voice profile and lets work on
 * them run one at a time per account. Erasing an account leaves a marker until both records are
 * gone, and each later access finishes an erasure still owed before it does its own work.
 * Different accounts do not wait for each other.
 */
import { sha256 } from '@/platform/device/crypto'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { secureStore } from '@/platform/storage/secure-store'

const PREFS = 'zephyn.mobile.voice-speaker-filter.v1.'
const CLEANUP = 'zephyn.mobile.voice-speaker-filter.cleanup.v1.'

export const speakerFilterPrefsKey = (accountKey: string): string => PREFS + accountKey
export function speakerProfileKey(accountKey: string): string {
  // Hashing gives a name of fixed length without the account key in it; 32 hex digits are the
  // first 16 bytes of the digest.
  const digest = Array.from(sha256(new TextEncoder().encode(accountKey)), (byte) => byte.toString(16).padStart(2, '0'))
  return `zqt.voiceSpeakerProfile.v1.${digest.join('').slice(0, 32)}`
}

const chains = new Map<string, Promise<unknown>>()
/** Accounts whose data must go before anything of them is read again. */
const pending = new Set<string>()

function inTurn<Result>(accountKey: string, work: () => Promise<Result>): Promise<Result> {
  const before = chains.get(accountKey) ?? Promise.resolve()
  // A failed predecessor is ignored here, so it does not block the work behind it.
  const task = before.catch(() => undefined).then(work)
  chains.set(accountKey, task)
  const forget = () => {
    // Only the last task may remove the entry; otherwise newer work would start without waiting
    // for its predecessor.
    if (chains.get(accountKey) === task) chains.delete(accountKey)
  }
  task.then(forget, forget)
  return task
}

async function clearStored(accountKey: string): Promise<void> {
  pending.add(accountKey)
  // Written before anything is deleted, so an interrupted erasure is found after a restart. If
  // this write fails, `pending` still remembers the account while the app runs.
  await keyValueStore.setItem(CLEANUP + accountKey, '1').catch(() => undefined)
  // Both removals are tried even if one fails. With any failure the marker and the pending entry
  // stay for another attempt.
  const results = await Promise.allSettled([
    secureStore.removeItem(speakerProfileKey(accountKey)),
    keyValueStore.removeItem(speakerFilterPrefsKey(accountKey)),
  ])
  const failures = results.flatMap((result) => (result.status === 'rejected' ? [result.reason] : []))
  if (failures.length > 0) throw new AggregateError(failures, 'Speaker filter cleanup pending')
  await keyValueStore.removeItem(CLEANUP + accountKey)
  pending.delete(accountKey)
}

async function finishCleanup(accountKey: string): Promise<void> {
  if (pending.has(accountKey) || (await keyValueStore.getItem(CLEANUP + accountKey)) !== null)
    await clearStored(accountKey)
}

/** The one way to an account's speaker data: a voice that was to be forgotten is forgotten first. */
export const serializeSpeakerFilterStorage = <Result>(
  accountKey: string,
  work: () => Promise<Result>,
): Promise<Result> =>
  inTurn(accountKey, async () => {
    // If the erasure fails again, this throws and the work does not run, so old data is not read.
    await finishCleanup(accountKey)
    return work()
  })

export async function clearMobileSpeakerFilterForAccount(accountKey: string): Promise<void> {
  if (!accountKey) return
  // Noted before the turn comes, so work already queued ahead that has not yet started also erases
  // first.
  pending.add(accountKey)
  await inTurn(accountKey, () => clearStored(accountKey))
}

export async function retryPendingMobileSpeakerFilterCleanup(): Promise<void> {
  // If the keys cannot be listed, at least the accounts remembered in memory are tried.
  const keys = await keyValueStore.getAllKeys().catch(() => [])
  const stored = keys.flatMap((key) => (key.startsWith(CLEANUP) ? key.slice(CLEANUP.length) || [] : []))
  const accounts = [...new Set([...pending, ...stored])]
  // Whether anything is still owed is checked again within the turn, as other work may have
  // finished the erasure by then.
  const results = await Promise.allSettled(accounts.map((account) => inTurn(account, () => finishCleanup(account))))
  const failures = results.flatMap((result) => (result.status === 'rejected' ? [result.reason] : []))
  if (failures.length > 0) throw new AggregateError(failures, 'Speaker filter cleanup pending')
}
