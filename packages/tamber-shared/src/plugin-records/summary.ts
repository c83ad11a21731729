/*
 * Turns untrusted values into typed records of what a plugin still needs and whether it can be
 * used. Small readers take one field or entry each and give null when it does not fit, and the
 * exported parsers pass that null up, so one bad entry refuses the whole record. The usage parser
 * embeds the configuration parser's result and uses one reader of names both for the setup itself
 * and for its groups. Nothing here throws on purpose or keeps state.
 */
import { asRecord, readFlag, readInteger, readList, readName, readOneOf, readText } from '../read-record.ts'

const CONFIGURATION_KINDS = ['secret', 'oauth', 'connection', 'parameter', 'managed', 'client'] as const
const CONFIGURATION_STATES = ['configured', 'missing', 'expired', 'unknown', 'managed'] as const
const MAX_NAME = 160

/** One thing that a plugin wants to be told before it works. */
export interface PluginConfigurationItem {
  id: string
  label: string
  kind: (typeof CONFIGURATION_KINDS)[number]
  state: (typeof CONFIGURATION_STATES)[number]
  hint?: string
  count?: number
  expiredCount?: number
}
export interface PluginConfigurationSummary {
  items: PluginConfigurationItem[]
  /** Of each group one is enough. */
  alternatives: string[][]
}
export interface PluginSetupNames {
  missing: string[]
  expired: string[]
}
/** Whether a plugin can be used, and what it lacks. */
export interface PluginUsageSummary {
  taskUsable: boolean
  hasSettings: boolean
  approvalRequired: boolean
  builtin: boolean
  retired: boolean
  setup: PluginSetupNames & { state: 'ready' | 'required' | 'unknown'; groups?: PluginSetupNames[] }
  configuration?: PluginConfigurationSummary
  /** "fused": it was stopped for good after it had crashed again and again. */
  runtimeIssue?: 'crashed' | 'fused'
}

/**
 * Unknown extra fields are dropped, since the result is built from named ones only.
 */
function readItem(value: unknown): PluginConfigurationItem | null {
  const item = asRecord(value)
  const id = readName(item?.id, MAX_NAME)
  const label = readName(item?.label, MAX_NAME)
  const kind = readOneOf(item?.kind, CONFIGURATION_KINDS)
  const state = readOneOf(item?.state, CONFIGURATION_STATES)
  if (!item || !id || !label || !kind || !state) return null
  const hint = readText(item.hint, 512)
  const count = readInteger(item.count, 0, 10_000)
  const expiredCount = readInteger(item.expiredCount, 0, 10_000)
  // An optional field may be missing, but one that is present and unreadable refuses the item
  // instead of vanishing silently.
  const isWhole =
    (item.hint === undefined || hint !== null) &&
    (item.count === undefined || count !== null) &&
    (item.expiredCount === undefined || expiredCount !== null)
  if (!isWhole) return null
  // The tests are against null, not for truth, so a count of 0 stays in the result.
  return {
    ...{ id, label, kind, state },
    ...(hint !== null && { hint }),
    ...(count !== null && { count }),
    ...(expiredCount !== null && { expiredCount }),
  }
}

export function parsePluginConfigurationSummary(value: unknown): PluginConfigurationSummary | null {
  const record = asRecord(value)
  const items = readList(record?.items, readItem, 128)
  // Two items with id "a" give a set of size 1 against a list of 2, and the summary is refused.
  // The set also serves the groups below, so items must be read first.
  const ids = new Set(items?.map(({ id }) => id))
  if (!items || ids.size !== items.length) return null
  const readGroup = (group: unknown) => {
    // The casts hold because the set contains strings only: a value of another type is not found
    // in it.
    const names = readList(group, (id) => (ids.has(id as string) ? (id as string) : null), 8)
    return names && names.length >= 2 && new Set(names).size === names.length ? names : null
  }
  const alternatives = readList(record?.alternatives, readGroup, 16)
  return alternatives && { items, alternatives }
}

function readNames(value: unknown): PluginSetupNames | null {
  const record = asRecord(value)
  const read = (names: unknown) => readList(names, (name) => readText(name, MAX_NAME), 64)
  const missing = read(record?.missing)
  const expired = read(record?.expired)
  return missing && expired && { missing, expired }
}

export function parsePluginUsageSummary(value: unknown): PluginUsageSummary | null {
  const record = asRecord(value)
  const taskUsable = readFlag(record?.taskUsable)
  const hasSettings = readFlag(record?.hasSettings)
  const approvalRequired = readFlag(record?.approvalRequired)
  const builtin = readFlag(record?.builtin)
  const retired = readFlag(record?.retired)
  const setup = asRecord(record?.setup)
  const state = readOneOf(setup?.state, ['ready', 'required', 'unknown'])
  const names = readNames(setup)
  // False is a proper answer here, so each flag is compared with null rather than tested for
  // truth.
  if (taskUsable === null || hasSettings === null || approvalRequired === null || builtin === null || retired === null)
    return null
  if (!record || !state || !names) return null
  // From here undefined means that the field was absent and null that it could not be read. Only
  // null refuses the record below; undefined just leaves the key out.
  const configuration =
    record.configuration === undefined ? undefined : parsePluginConfigurationSummary(record.configuration)
  const groups = setup?.groups === undefined ? undefined : readList(setup.groups, readNames, 64)
  const runtimeIssue =
    record.runtimeIssue === undefined ? undefined : readOneOf(record.runtimeIssue, ['crashed', 'fused'])
  if (configuration === null || groups === null || runtimeIssue === null) return null
  return {
    ...{ taskUsable, hasSettings, approvalRequired, builtin, retired },
    setup: { state, ...names, ...(groups && { groups }) },
    ...(configuration && { configuration }),
    ...(runtimeIssue && { runtimeIssue }),
  }
}
