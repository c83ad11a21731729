/*
 * Lists what an account leaves behind here: schedule indexes and events go under `forget`, the
 * snapshot of remote resources under `clear`.
 */
import type { AccountFeature } from '@/auth/account-features'
import { clearRemoteResourceCache } from './remote-resource-snapshot'
import { remoteScheduleEventStore } from './schedules/remote-schedule-event-store'
import { clearSessionScheduleIndexCache } from './schedules/schedule-index-cache'

export const resourcesOfAccount: AccountFeature = {
  forget: [clearSessionScheduleIndexCache, remoteScheduleEventStore.clearAll],
  clear: [() => clearRemoteResourceCache()],
}
