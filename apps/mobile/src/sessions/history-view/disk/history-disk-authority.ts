import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { getActiveMobileSessionRealm } from '@/auth/session-realm'
import { parseJson } from '@/lib/read-record'
import { createHistoryDiskIO } from './history-disk-io'
import { HistoryDiskStore } from './history-disk-store'

/** Names one value on disk and says for how long it is the business of whoever asked. */
export interface HistoryDiskAuthority {
  readonly key: string
  /** The account and its realm are still the same. */
  ownerCurrent(): boolean
  /** And the value has not been cleared since. */
  current(): boolean
}
type KeyParts = readonly unknown[]

let globalEpoch = 0
const keyEpochs = new Map<string, number>()
let opened: HistoryDiskStore | null = null
export const historyDisk = (): HistoryDiskStore => {
  opened ??= new HistoryDiskStore(createHistoryDiskIO())
  return opened
}

/** For session histories the scope is the computer and the item the session. */
export function historyDiskAuthority(scope: string, item: string): HistoryDiskAuthority {
  const owner = getMobileAuthOwner()
  const realm = getActiveMobileSessionRealm()
  const key = JSON.stringify([realm, owner.accountId, scope, item])
  const captured = { globalEpoch, keyEpoch: keyEpochs.get(key) ?? 0 }
  keyEpochs.set(key, captured.keyEpoch)
  const ownerCurrent = () =>
    owner.accountId !== '' && isMobileAuthOwnerCurrent(owner) && getActiveMobileSessionRealm() === realm
  return {
    key,
    ownerCurrent,
    current: () =>
      ownerCurrent() &&
      scope !== '' &&
      item !== '' &&
      captured.globalEpoch === globalEpoch &&
      captured.keyEpoch === keyEpochs.get(key),
  }
}

/** Ends the authorities for the matching values and takes the values away. Never fails: a rest is found at the next start. */
export async function clearHistoryDiskWhere(match: ((parts: KeyParts | null) => boolean) | null): Promise<void> {
  const matches = (key: string) => {
    const parts = parseJson(key)
    return !match || match(Array.isArray(parts) ? parts : null)
  }
  if (match) {
    for (const [key, epoch] of keyEpochs) if (matches(key)) keyEpochs.set(key, epoch + 1)
  } else {
    globalEpoch++
    keyEpochs.clear()
  }
  await historyDisk()
    .clear(matches)
    .catch(() => undefined)
}

/** Of every account and realm. Without a session all of the computer, without a computer the session on all of them. */
export function clearHistoryDisk(scope?: string, item?: string): Promise<void> {
  if (scope === undefined && item === undefined) return clearHistoryDiskWhere(null)
  return clearHistoryDiskWhere(
    (parts) => !parts || ((scope === undefined || parts[2] === scope) && (item === undefined || parts[3] === item)),
  )
}
