/*
 * Tells the account code what the home drops: forget resets the viewed-priority hold and the sync
 * state, clear removes the cached list snapshot.
 */
import type { AccountFeature } from '@/auth/account-features'
import { resetHomeViewedPriorityHold } from './data/list/priority-context'
import { clearCachedHomeListSnapshot } from './data/sync/home-list-snapshot'
import { homeSyncState, INITIAL_HOME_SYNC_STATE } from './data/sync/home-sync-state'

export const homeOfAccount: AccountFeature = {
  forget: [resetHomeViewedPriorityHold, () => homeSyncState.set(INITIAL_HOME_SYNC_STATE)],
  clear: [() => clearCachedHomeListSnapshot()],
}
