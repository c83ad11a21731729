/*
 * Turns a plugin's list row and its remote resource into one flat model for the detail, and picks
 * the notice that stands first. `pluginDetailModel` reads the resource's blocks and the row's
 * actions, settles on at most one status, and derives from it the way out and whether tasks can
 * use the plugin. `pluginDetailNotices` then works from that finished model alone. The small
 * readers above them check remote values field by field and give null for an entry they can't use.
 */
import {
  type PluginConfigurationSummary,
  type PluginSetupNames,
  parsePluginUsageSummary,
} from 'tamber-shared/plugin-records/summary'
import { asRecord, readList, readText } from '@/lib/read-record'
import type { RemoteResourceContent } from '@/resources/read-remote-resource'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'

export type PluginStatus =
  'offline' | 'loadFailed' | 'loading' | 'retired' | 'approvalRequired' | 'disabled' | 'setupRequired' | 'setupUnknown'
export type PluginStatusAction = 'connect' | 'retry' | 'enable' | 'settings' | 'reconnect'
export interface PluginPermissionLine {
  title: string
  description: string
  kind?: string
  labelKey?: string
}

/** What a plugin on one computer is, whether it can be used now, and what to do when it can't. */
export interface PluginDetailModel {
  details?: { key: string; title: string; value: string }[]
  tools?: { name: string; description: string }[]
  permissions?: PluginPermissionLine[]
  description?: string
  readme: boolean
  version?: string
  status?: PluginStatus
  statusAction?: PluginStatusAction
  taskUsable: boolean
  canUseTasks: boolean
  canToggle: boolean
  hasSettings: boolean
  taskPreferences: boolean
  mainSurface?: 'panel' | 'mainView'
  mobileSettings: boolean
  builtin: boolean
  missing: string[]
  expired: string[]
  setupGroups: PluginSetupNames[]
  runtimeIssue?: 'crashed' | 'fused'
  configuration?: PluginConfigurationSummary
}

function readDetail(value: unknown) {
  const record = asRecord(value)
  const [key, title, text] = [readText(record?.key), readText(record?.title), readText(record?.value)]
  return key !== null && title !== null && text !== null ? { key, title, value: text } : null
}
function readTool(value: unknown) {
  const record = asRecord(value)
  const name = readText(record?.name)
  // A tool may leave its description out, which reads as empty text; one that is there but
  // unreadable rejects the tool. A permission has no such leeway and needs both texts.
  const description = record?.description === undefined ? '' : readText(record.description)
  return name !== null && description !== null ? { name, description } : null
}
function readPermission(value: unknown): PluginPermissionLine | null {
  const record = asRecord(value)
  const title = readText(record?.title)
  const description = readText(record?.description)
  if (title === null || description === null) return null
  const kind = readText(record?.kind)
  const labelKey = readText(record?.labelKey)
  // An unreadable `kind` or `labelKey` is left out and the line stays, since title and description
  // are enough to show it.
  return { title, description, ...(kind !== null && { kind }), ...(labelKey !== null && { labelKey }) }
}

export function pluginDetailModel(
  { item }: RemoteCollectionRow,
  resource: RemoteResourceContent | null | undefined,
  online: boolean,
  loading: boolean,
  loadFailed: boolean,
): PluginDetailModel {
  const block = (id: string) => resource?.blocks?.find((candidate) => candidate.id === id)
  const facts = block('capabilities')?.data ?? {}
  const summary = parsePluginUsageSummary(facts.usage)
  const offered = (id: string) => item.actions?.find((action) => action.id === id)
  const setup = summary?.setup
  const missing = setup?.missing ?? []
  const expired = setup?.expired ?? []

  // The first match wins, so the order is the priority: a plugin that is offline and also failed
  // to load is "offline". Undefined means that nothing stands in the way.
  const findStatus = (): PluginStatus | undefined => {
    if (!online) return 'offline'
    if (loadFailed) return 'loadFailed'
    if (loading) return 'loading'
    if (summary?.retired) return 'retired'
    if (summary?.approvalRequired) return 'approvalRequired'
    // Whether the plugin is on is read from the row: one that is on offers "disable", even if that
    // action can't be used just now.
    if (!offered('disable')) return 'disabled'
    if (setup?.state === 'required') return 'setupRequired'
    // Usage that was sent but could not be parsed counts as unknown; usage that was not sent at
    // all does not.
    if (setup?.state === 'unknown' || (facts.usage !== undefined && !summary)) return 'setupUnknown'
    return undefined
  }
  const status = findStatus()
  // Reconnecting is enough only if nothing is missing. One expired name alone gives "reconnect";
  // one expired and one missing give "settings".
  const setupAction = missing.length === 0 && expired.length > 0 ? 'reconnect' : 'settings'
  // "loading", "retired" and "approvalRequired" have no entry, so `statusAction` stays undefined
  // for them.
  const actions: Partial<Record<PluginStatus, PluginStatusAction>> = {
    ...{ offline: 'connect', loadFailed: 'retry', setupUnknown: 'retry', disabled: 'enable' },
    setupRequired: setupAction,
  }
  const taskUsable = summary?.taskUsable ?? true
  // Setup that is still required does not by itself keep tasks away; `taskUsable` decides that.
  // With unknown setup, a parsed summary is needed as well.
  const isReady = !status || status === 'setupRequired' || (status === 'setupUnknown' && summary !== null)
  const canSwitch = [offered('enable'), offered('disable')].some((action) => action && !action.disabled)
  const taskPreferences = facts.tasks === true
  const mobileSettings = offered('open:settings') !== undefined
  return {
    details: readList(facts.details, readDetail) ?? undefined,
    tools: readList(facts.tools, readTool) ?? undefined,
    permissions: readList(facts.permissions, readPermission) ?? undefined,
    description: block('about')?.fallbackMarkdown,
    readme: facts.readme === true,
    version: block('version')?.fallbackMarkdown,
    status,
    statusAction: status && actions[status],
    taskUsable,
    canUseTasks: taskUsable && isReady && summary?.runtimeIssue !== 'fused',
    canToggle: online && !loading && !loadFailed && !summary?.retired && !summary?.approvalRequired && canSwitch,
    hasSettings:
      summary?.hasSettings === true ||
      mobileSettings ||
      taskPreferences ||
      (summary?.configuration?.items.length ?? 0) > 0 ||
      status === 'setupRequired',
    taskPreferences,
    mainSurface: offered('open:panel') ? 'panel' : offered('open:mainView') ? 'mainView' : undefined,
    mobileSettings,
    builtin: summary?.builtin ?? false,
    ...{ missing, expired, setupGroups: setup?.groups ?? [] },
    runtimeIssue: summary?.runtimeIssue,
    configuration: summary?.configuration,
  }
}

export type TopNotice = 'offline' | 'loadFailed' | 'retired' | 'approvalRequired' | 'builtinRecovery' | 'fused'

/** What stands first in the detail. */
export function pluginDetailNotices({ status, builtin, runtimeIssue }: PluginDetailModel): {
  top?: TopNotice
  loading: boolean
} {
  // "disabled", "setupRequired" and "setupUnknown" are not given as `top`; the view falls back to
  // the status for those.
  if (status === 'loading') return { loading: true }
  if (status === 'approvalRequired') return { top: builtin ? 'builtinRecovery' : status, loading: false }
  if (status === 'offline' || status === 'loadFailed' || status === 'retired') return { top: status, loading: false }
  // A fused runtime comes last, so it shows for a disabled plugin but not for one that is offline.
  return { ...(runtimeIssue === 'fused' && { top: 'fused' }), loading: false }
}
