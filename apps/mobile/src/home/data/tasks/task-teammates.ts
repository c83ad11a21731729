/*
 * Reads companions and teammates out of untyped values, and builds and maintains the teammate
 * filter's choices. The parsers return undefined when a required part is missing. Options and
 * stored selections both get their keys from taskTeammateKey, so a chosen key can be matched to an
 * option as long as both are given the same companions and defaults.
 */
import { DEFAULT_TEAMMATE_KEY, taskTeammateKey } from '@/labels/tasks/teammate-task'
import { asRecord, parseJson, readName, readText } from '@/lib/read-record'
import { type RemoteText, resolveRemoteText } from '@/resources/remote-text'

/** Who has a task in hand, where that is not the user. */
export interface TaskCompanion {
  id: string
  role: string
  channel?: string
}
export interface TaskTeammate {
  id: string
  name: string
  avatar?: { kind: string; value: string; fallbackText: string }
}

/**
 * An id and a role are required, but the role may be empty text because only null is refused. The
 * channel is added only when it could be read.
 */
export function parseTaskCompanion(value: unknown): TaskCompanion | undefined {
  const record = asRecord(value)
  const id = readName(record?.id)
  const role = readText(record?.role)
  const channel = readText(record?.channel)
  return id && role !== null ? { id, role, ...(channel !== null && { channel }) } : undefined
}

export function parseTaskTeammate(value: unknown): TaskTeammate | undefined {
  const record = asRecord(value)
  const id = readName(record?.id)
  const name = readText(record?.name)
  if (!id || name === null) return undefined
  const avatar = asRecord(record?.avatar)
  const [kind, picture, fallbackText] = [avatar?.kind, avatar?.value, avatar?.fallbackText].map((part) =>
    readText(part),
  )
  // An avatar counts only with all three parts. If one is missing the avatar is dropped and the
  // teammate kept.
  const isWhole = kind != null && picture != null && fallbackText != null
  return { id, name, ...(isWhole && { avatar: { kind, value: picture, fallbackText } }) }
}

const NONE: ReadonlySet<string> = new Set()

export interface TaskTeammateOption {
  key: string
  title: string
  /** The computer of a bot that lives on only one. */
  subtitle?: string
}
interface TeammateRow {
  item: { ref: { kind: string; id: string }; display: { title: RemoteText } }
  host: { deviceId: string; deviceName: string }
}

export function taskTeammateOptions(
  rows: readonly TeammateRow[],
  companions: ReadonlySet<string>,
  locale: string,
  defaults: ReadonlySet<string> = NONE,
): TaskTeammateOption[] {
  const options = new Map<string, TaskTeammateOption>()
  for (const { item, host } of rows) {
    const { kind, id } = item.ref
    const key = taskTeammateKey(id, host.deviceId, companions, defaults)
    // The first row with a key wins, so a bot whose key is the same on two computers is listed
    // once, at its first place. Rows that aren't bots are passed over.
    if (kind !== 'bot' || options.has(key)) continue
    // Companions and the default teammate aren't tied to one computer, so naming the first row's
    // host would mislead.
    const isEverywhere = companions.has(id) || key === DEFAULT_TEAMMATE_KEY
    const title = resolveRemoteText(item.display.title, locale)
    options.set(key, { key, title, ...(!isEverywhere && { subtitle: host.deviceName }) })
  }
  return [...options.values()]
}

export type TaskTeammateSelection = 'all' | 'none' | readonly string[]

/** A bot that has become a companion since it was chosen stays chosen. */
export function normalizeTaskTeammateSelection(
  selection: TaskTeammateSelection,
  companions: ReadonlySet<string>,
  defaults: ReadonlySet<string> = NONE,
): TaskTeammateSelection {
  // "all" and "none" hold no keys that could go out of date.
  if (typeof selection === 'string') return selection
  const current = selection.map((key) => {
    const parts = parseJson(key)
    // A computer's bot is keyed by a JSON pair, computer first: '["d1","b1"]' reads as d1 and b1.
    // taskTeammateKey takes them the other way round.
    const [deviceId, botId] = Array.isArray(parts) && parts.length === 2 ? parts.map((part) => readText(part)) : []
    // Keys that aren't such a pair, or that have "teammate" in first place, are kept unchanged.
    if (deviceId == null || botId == null || deviceId === 'teammate') return key
    return taskTeammateKey(botId, deviceId, companions, defaults)
  })
  // Two old keys may turn into the same new one; the set keeps the first and drops the repeat.
  return [...new Set(current)]
}
