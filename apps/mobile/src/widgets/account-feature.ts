/*
 * Where the native module exists, release loads the push code on demand and unregisters.
 */
import type { AccountFeature } from '@/auth/account-features'
import { agentActivityNative } from './activity/activity-native'

export const widgetsOfAccount: AccountFeature = agentActivityNative
  ? { release: async () => (await import('./activity/activity-push-sync')).unregisterActivityPush() }
  : {}
