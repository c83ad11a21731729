import { findNativeModule } from '@/platform/device/native-module'
import type { AgentActivityState } from './project-agent-activity'

/** What the system's own surface needs of the cloud, as its module knows it. Unknown fields go on as they are. */
export interface ActivityPushRegistration {
  accountScope: string
  enabled: boolean
  /** Lets the cloud begin an activity. */
  startToken?: string
  /** Lets the cloud change the one that is shown. */
  updateToken?: string
  /** What is shown has not been confirmed for a while. */
  isStale?: boolean
}

export interface AgentActivityModule {
  getPushRegistration?(): Promise<ActivityPushRegistration>
  /** "development" or "production": how the installed app is signed. */
  getPushEnvironment?(): Promise<string | null>
  addListener(event: 'pushRegistrationChanged', handler: () => void): { remove(): void }
  configureAccount(scope: string | null): Promise<void>
  setState(state: AgentActivityState | null): unknown
  markStale(): void
}

/** Null on Android, whose notifications do this. */
export const agentActivityNative = findNativeModule<AgentActivityModule>('ZephynAgentActivity')
