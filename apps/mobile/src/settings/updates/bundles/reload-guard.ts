/*
 * Keeps a single stored record of the update that was last reloaded into and how often in a row,
 * so that failing scripts are not restarted for ever. The record is read and judged before a
 * reload, raised just ahead of it, and removed once that same update has launched.
 */
import { asRecord, parseJson, readInteger, readName } from '@/lib/read-record'
import { keyValueStore } from '@/platform/storage/key-value-store'

/** So often scripts that fail at their start are started. */
export const MAX_OTA_RELOAD_ATTEMPTS = 2
const KEY = 'zephyn.mobile.update.reloadGuard'

export interface OtaReloadGuard {
  targetUpdateId: string | null
  reloadCount: number
}

export async function readOtaReloadGuard(): Promise<OtaReloadGuard> {
  // A failed read counts like a missing record, so trouble with the storage blocks no reload.
  const record = asRecord(parseJson((await keyValueStore.getItem(KEY).catch(() => null)) ?? ''))
  const targetUpdateId = readName(record?.targetUpdateId)
  if (!targetUpdateId) return { targetUpdateId: null, reloadCount: 0 }
  // A record that names an update but holds no usable count stands for one attempt.
  return { targetUpdateId, reloadCount: readInteger(record?.reloadCount, 1) ?? 1 }
}

export const shouldBlockOtaReload = ({ targetUpdateId, reloadCount }: OtaReloadGuard, updateId: string): boolean =>
  targetUpdateId === updateId && reloadCount >= MAX_OTA_RELOAD_ATTEMPTS

export async function recordOtaReload(updateId: string): Promise<void> {
  const { targetUpdateId, reloadCount } = await readOtaReloadGuard()
  // Another update starts at 1 again and replaces the earlier record: after 'a', 'a', 'b' the
  // record says 'b' with 1.
  const count = targetUpdateId === updateId ? reloadCount + 1 : 1
  await keyValueStore.setItem(KEY, JSON.stringify({ targetUpdateId: updateId, reloadCount: count }))
}

/** These scripts work: nothing is held against them any more. */
export async function clearOtaReloadGuardIfLaunched(updateId: string | null): Promise<void> {
  if (!updateId || (await readOtaReloadGuard()).targetUpdateId !== updateId) return
  await keyValueStore.removeItem(KEY).catch(() => undefined)
}
