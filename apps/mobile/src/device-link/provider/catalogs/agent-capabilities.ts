/*
 * Turns an untyped answer about an agent into a typed description of its models, effort levels,
 * permission modes and features. normalizeMobileAgentCapabilities reads the outer record and
 * passes the list entries to readChoice and readModelOption, which return null for what has no
 * usable id. readModelOption starts from the result of readChoice and adds what is particular to
 * models. Optional fields are left off instead of being set to null or an empty list.
 */
import { AGENT_KINDS, type AgentKind } from 'tamber-shared/agent-kind'
import { asRecord, readFitting, readName, readNumber, readOneOf, type UnknownRecord } from '@/lib/read-record'

export interface MobileModelOption {
  id: string
  label: string
  description?: string
  efforts: string[]
  /**
   * Entries whose value is not a string are dropped, so an effort listed in efforts may have no
   * name here.
   */
  effortDisplayNames: Record<string, string>
  defaultEffort: string | null
  supportsFastMode: boolean
  supportsUltrafastMode: boolean
  contextWindow?: number
  /** Agents for which this is the model of a new session. */
  newSessionDefault?: AgentKind[]
}
export interface MobileChoiceOption {
  id: string
  label: string
  description?: string
}

/** What an agent on a computer offers. */
export interface MobileAgentCapabilities {
  availableModels: MobileModelOption[]
  effortLevels: MobileChoiceOption[]
  permissionModes: MobileChoiceOption[]
  hasFastMode: boolean
  planModeSupported: boolean
  supportsSessionAgentSwitch: boolean
  /** The host itself guards a model switch against the target's context window. */
  supportsModelWindowSwitchGuard: boolean
  supportsBrumeWorkerPermissionMode: boolean
  supportsBrumeWorkerUpdate: boolean
  supportsBrumeWorkerAgentDevice: boolean
  supportsBrumeAgentRelocation: boolean
  supportsScheduleAgentDeviceSelection: boolean
}

/**
 * Takes the place of the host's own label for these ids. A level with another id keeps the label
 * that readChoice gave it.
 */
export const MOBILE_EFFORT_LABELS: Record<string, string> = {
  minimal: '最小',
  low: '低',
  medium: '中',
  high: '高',
  xhigh: '超高',
  max: '最高',
  ultra: '极致',
}

/** Null when the host does not offer capabilities for the agent. */
export function normalizeMobileAgentCapabilities(payload: unknown): MobileAgentCapabilities | null {
  const record = asRecord(payload)
  if (!record) return null
  // An id "high" with the display name "High" ends up as 高. Object.hasOwn keeps an id such as
  // "toString" from finding an inherited member of the table.
  const effortLevels = readFitting(record.effortLevels, readChoice).map((level) =>
    Object.hasOwn(MOBILE_EFFORT_LABELS, level.id)
      ? { ...level, label: MOBILE_EFFORT_LABELS[level.id] as string }
      : level,
  )
  // A feature counts as present just when the host sends a literal true. A missing field, 1 or
  // "true" reads as false.
  return {
    availableModels: readFitting(record.availableModels, readModelOption),
    effortLevels,
    permissionModes: readFitting(record.permissionModes, readChoice),
    hasFastMode: record.hasFastMode === true,
    planModeSupported: asRecord(record.planMode)?.supported === true,
    supportsSessionAgentSwitch: record.supportsSessionAgentSwitch === true,
    supportsModelWindowSwitchGuard: record.supportsModelWindowSwitchGuard === true,
    supportsBrumeWorkerPermissionMode: record.supportsBrumeWorkerPermissionMode === true,
    supportsBrumeWorkerUpdate: record.supportsBrumeWorkerUpdate === true,
    supportsBrumeWorkerAgentDevice: record.supportsBrumeWorkerAgentDevice === true,
    supportsBrumeAgentRelocation: record.supportsBrumeAgentRelocation === true,
    supportsScheduleAgentDeviceSelection: record.supportsScheduleAgentDeviceSelection === true,
  }
}

/**
 * The id is required, and the label falls back to it: an entry with id "plan" and no display name
 * is labelled "plan".
 */
function readChoice(value: unknown): MobileChoiceOption | null {
  const record = asRecord(value)
  const id = readName(record?.id)
  if (!record || !id) return null
  const description = readName(record.description)
  return { id, label: readName(record.displayName) ?? id, ...(description && { description }) }
}

export function readModelOption(value: unknown): MobileModelOption | null {
  const choice = readChoice(value)
  if (!choice) return null
  // The cast holds because readChoice has already returned null for a value that is no record.
  const record = value as UnknownRecord
  const names = Object.entries(asRecord(record.effortDisplayNames) ?? {})
  // Number.MIN_VALUE is the smallest number above zero, not the most negative one.
  const contextWindow = readNumber(record.contextWindow, Number.MIN_VALUE)
  // The Set removes repeats, so "codex" named twice is kept once. An empty result leaves the field
  // off.
  const defaults = [...new Set(readFitting(record.newSessionDefault, (kind) => readOneOf(kind, AGENT_KINDS)))]
  return {
    ...choice,
    efforts: readFitting(record.efforts, (effort) => readName(effort)),
    effortDisplayNames: Object.fromEntries(
      names.filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
    ),
    defaultEffort: readName(record.defaultEffort),
    supportsFastMode: record.supportsFastMode === true,
    supportsUltrafastMode: record.supportsUltrafastMode === true,
    ...(contextWindow !== null && { contextWindow }),
    ...(defaults.length > 0 && { newSessionDefault: defaults }),
  }
}
