/*
 * Gives the account features what clears plugin state: unfinished operations in a list, drafts
 * through their own entry.
 */
import type { AccountFeature } from '@/auth/account-features'
import { clearUnfinishedPluginOperations } from './management/unfinished-operations'
import { clearPluginDrafts } from './plugin-drafts'

export const pluginsOfAccount: AccountFeature = {
  clear: [clearUnfinishedPluginOperations],
  clearDrafts: clearPluginDrafts,
}
