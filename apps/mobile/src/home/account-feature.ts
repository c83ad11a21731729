import type { AccountFeature } from '@/auth/account-features'
import { resetHomeViewedPriorityHold } from './data/list/priority-context'
import { clearCachedHomeListSnapshot } from './data/sync/home-list-snapshot'

export const homeOfAccount: AccountFeature = {
  forget: [resetHomeViewedPriorityHold],
  clear: [() => clearCachedHomeListSnapshot()],
}
