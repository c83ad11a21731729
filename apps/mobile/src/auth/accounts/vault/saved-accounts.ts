import type { SessionCore } from '../../session/session-core'
import { listMobileSavedAccounts } from './account-vault-record'
import { readMobileAccountVault } from './account-vault-store'

/** Publishes the saved accounts as the vault has them; on a failure the shown ones stay. */
export async function reloadSavedAccounts(core: SessionCore): Promise<void> {
  const vault = await readMobileAccountVault().catch(() => null)
  if (vault) core.update({ savedAccounts: listMobileSavedAccounts(vault) })
}
