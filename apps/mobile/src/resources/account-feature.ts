import type { AccountFeature } from '@/auth/account-features'
import { clearRemoteResourceCache } from './remote-resource-snapshot'
import { clearSessionScheduleIndexCache } from './schedules/schedule-index-cache'

export const resourcesOfAccount: AccountFeature = {
  forget: [clearSessionScheduleIndexCache],
  clear: [() => clearRemoteResourceCache()],
}
