import { createSerialQueue } from '@/lib/serial-queue'
import { exclusively } from '@/platform/storage/exclusively'
import { deleteSecureItem, getSecureItem, setSecureItem } from '../../secure-storage'
import {
  emptyMobileAccountVault,
  type MobileAccountVault,
  parseMobileAccountVault,
  parseMobileAccountVaultRecord,
} from './account-vault-record'

export const MOBILE_ACCOUNT_VAULT_KEY = 'zephyn.mobile.auth.accounts.v1'

const inOrder = createSerialQueue()
/**
 * All changes run one after the other, those of other windows too: each writes the whole vault. Code that runs inside one
 * must not start another, or both wait for ever.
 */
export const queueVaultWork = <Result>(work: () => Result | Promise<Result>): Promise<Result> =>
  inOrder(() => exclusively('zephyn.accounts', async () => work()))

/** The saved accounts as they stand after the changes already under way; damaged entries are left out. */
export async function readMobileAccountVault(): Promise<MobileAccountVault> {
  await queueVaultWork(() => undefined)
  return parseMobileAccountVault(await getSecureItem(MOBILE_ACCOUNT_VAULT_KEY))
}

/** Changes the vault and then runs `afterPersist`; when that fails, the vault is as it was before. */
export function transactMobileAccountVault<Result>(
  mutate: (vault: MobileAccountVault) => Result,
  afterPersist: (result: Result) => unknown = () => undefined,
  options: { recoverInvalidForExplicitLogin?: boolean } = {},
): Promise<Result> {
  return queueVaultWork(async () => {
    const before = await getSecureItem(MOBILE_ACCOUNT_VAULT_KEY)
    const vault = readForChange(before, options.recoverInvalidForExplicitLogin ?? false)
    const result = mutate(vault)
    await writeThen(before, vault, () => afterPersist(result))
    return result
  })
}

function readForChange(text: string | null, recover: boolean): MobileAccountVault {
  try {
    return parseMobileAccountVaultRecord(text)
  } catch (error) {
    if (recover) return parseMobileAccountVault(text)
    throw error
  }
}

async function writeThen(before: string | null, vault: MobileAccountVault, afterPersist: () => unknown): Promise<void> {
  const { version, activeAccountKey, resources, passports, signedOutAt } = vault
  const text = JSON.stringify({ version, activeAccountKey, resources, passports, signedOutAt })
  await setSecureItem(MOBILE_ACCOUNT_VAULT_KEY, text)
  try {
    await afterPersist()
  } catch (error) {
    if (before === null) await deleteSecureItem(MOBILE_ACCOUNT_VAULT_KEY)
    else await setSecureItem(MOBILE_ACCOUNT_VAULT_KEY, before)
    throw error
  }
}

export function mutateMobileAccountVault<Result>(mutate: (vault: MobileAccountVault) => Result): Promise<Result> {
  return transactMobileAccountVault(mutate)
}

/** Empties the vault and marks the phone as signed out. Works on a damaged vault too. */
export function clearMobileAccountVault(afterPersist: () => unknown = () => undefined): Promise<void> {
  return queueVaultWork(async () => {
    const before = await getSecureItem(MOBILE_ACCOUNT_VAULT_KEY)
    await writeThen(before, { ...emptyMobileAccountVault(), signedOutAt: Date.now() }, afterPersist)
  })
}

/** Removes every credential, or none: a step that fails puts the earlier ones back. */
export async function clearMobileLoginCredentialsForLogout(steps: {
  readSessionRaw: () => Promise<string | null>
  clearSession: () => Promise<void>
  restoreSessionRaw: (raw: string | null) => Promise<void>
  clearReceipt: () => Promise<void>
}): Promise<void> {
  const session = await steps.readSessionRaw()
  await clearMobileAccountVault(async () => {
    await steps.clearSession()
    try {
      await steps.clearReceipt()
    } catch (error) {
      await steps.restoreSessionRaw(session)
      throw error
    }
  })
}
