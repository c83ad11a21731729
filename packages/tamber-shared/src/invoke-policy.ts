import { DL_SUBSCRIBE_CHANNEL, DL_UNSUBSCRIBE_CHANNEL } from './channels.ts'

export const MOBILE_SCHEDULE_CHANNEL_TIMEOUT_MS = 15_000

/** Key: channel, or channel, blank and the `op` or `action` of the first argument. Everything else waits the client's 30 s. */
export const MOBILE_INVOKE_TIMEOUT_OVERRIDES_MS: Record<string, number> = {
  'device-link:remote-desktop:v1 offer': 59_000,
  'device-link:remote-desktop:v1 heartbeat': 5_000,
  'device-link:media:fetch': 600_000,
  'file-browser:remote-op export': 600_000,
  'device-link:voice:transcribe': 60_000,
  'device-link:skein-switch:v1': 15_000,
  'tamber:setup-snapshot': 60_000,
  'tamber:setup-transfer': 300_000,
  'tamber:task-copy estimate': 180_000,
  'tamber:task-copy receive': 1_800_000,
  'tamber:companion-cloud:hand-over': 420_000,
  'tamber:companion-cloud:merge': 600_000,
  'tamber:brume:remote-worker:open': 60_000,
  'provider-group:remote': 5_000,
}

export type InvokePriority = 'interactive' | 'foreground' | 'background'
const INTERACTIVE = [
  'tamber:send',
  'tamber:input:',
  'tamber:resolve-interaction',
  'tamber:get-pending-interactions',
  'tamber:create-session',
  'tamber:set-',
  'tamber:switch-session-agent',
  'tamber:rewind:',
  'tamber:goal:',
  'local-db:sessions:patch-meta',
  'device-link:remote-desktop:v1',
]
const BACKGROUND = [
  'git-context:pr-refs:list',
  'git-context:pr-status',
  'git-context:mr-status',
  'tamber:remote-resources:manifest',
  'tamber:remote-resources:list',
  'tamber:schedule:list-sidebar-index-runs',
  'device-link:usage-widget:snapshot',
]
/** The caller's `background` wins over the table. */
export function invokePriority(channel: string, background?: boolean): InvokePriority {
  if (background || BACKGROUND.includes(channel)) return 'background'
  return INTERACTIVE.some((prefix) => channel.startsWith(prefix)) ? 'interactive' : 'foreground'
}

/** Sent at once, past the scheduler: they free something or must not queue behind slow reads. Same keys as above. */
export const UNSCHEDULED_INVOKES = new Set([
  DL_SUBSCRIBE_CHANNEL,
  DL_UNSUBSCRIBE_CHANNEL,
  'device-link:file-peer close',
  'device-link:remote-desktop:v1 heartbeat',
  'device-link:remote-desktop:v1 input',
  'device-link:remote-desktop:v1 stop',
])

/** Pure reads that may be sent once more after a peer reset. */
export const PEER_RESET_RETRYABLE_READS = new Set([
  'local-db:sessions:list',
  'local-db:sessions:get',
  'local-db:sessions:get-many',
  'local-db:messages:list',
  'local-db:messages:view',
  'local-db:messages:work-details',
  'local-db:messages:around',
  'local-db:messages:around-client-id',
  'tamber:list-active',
  'tamber:get-pending-interactions',
  'tamber:input:get-projection',
  'tamber:goal:get-status',
  'tamber:provider:list',
  'tamber:get-capabilities',
  'sidebar-settings:get-project-order',
  'sidebar-settings:get-project-aliases',
])

/** How long a phone waits for this answer; undefined: the client's default. */
export function resolveRemoteInvokeTimeoutMs(channel: string, args: readonly unknown[]): number | undefined {
  if (channel.startsWith('tamber:schedule:')) return MOBILE_SCHEDULE_CHANNEL_TIMEOUT_MS
  const { op, action } = Object(args[0]) as { op?: unknown; action?: unknown }
  const named = `${channel} ${String(op ?? action)}`
  return MOBILE_INVOKE_TIMEOUT_OVERRIDES_MS[named] ?? MOBILE_INVOKE_TIMEOUT_OVERRIDES_MS[channel]
}
