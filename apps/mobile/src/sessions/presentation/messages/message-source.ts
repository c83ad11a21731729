/*
 * Reads who or what sent a message from its untyped metadata, and answers questions about that
 * sender. The small readers each check one part and return undefined when a required id is
 * missing; messageSourceSenderFromMeta combines them into one sender in a fixed order of
 * precedence. messageSourceIdEntries builds on that sender and falls back to the raw origin for
 * bridge and scheduler messages, which have no sender kind of their own. The rest decides on
 * device labels and parses session targets that may name a device.
 */
import { ellipsize } from 'tamber-shared/cut-text'
import { optionalMember } from 'tamber-shared/optional-member'
import { asRecord, readInteger, readOneOf, readTrimmed, type UnknownRecord } from '@/lib/read-record'

export interface MessageSourceDevice {
  deviceId: string
  platform: 'mobile' | 'desktop'
  name?: string
}
export interface MessageSourcePlugin {
  pluginId: string
  name?: string
}
export interface MessageSourceGroup {
  groupId: string
  name?: string
}
export interface MessageSourceGroupSpeaker {
  groupId: string
  groupName?: string
  speakerId: string
  speakerName?: string
}
/**
 * The kind selects which members exist. A plugin and a shared member always carry an id, while a
 * session sender may have none at all, so its readers need a fallback.
 */
export type MessageSourceSender =
  | { kind: 'plugin'; pluginId: string; name?: string }
  | {
      kind: 'session'
      group?: MessageSourceGroup
      groupThread?: MessageSourceGroupSpeaker
      groupRequest?: MessageSourceGroupSpeaker
      sessionId?: string
      title?: string
      botId?: string
      botName?: string
    }
  | { kind: 'shared-member'; memberId: string; name?: string }
export interface MessageSourceIdEntry {
  kind: 'plugin' | 'mcpApp' | 'localApp' | 'teammate' | 'session' | 'automation' | 'member'
  id: string
}

export const MOBILE_IM_PLATFORMS = [
  ...(['slack', 'telegram', 'x', 'feishu', 'lark', 'discord', 'wechat', 'wecom', 'dingtalk', 'imessage'] as const),
]
export type MobileImPlatform = (typeof MOBILE_IM_PLATFORMS)[number]
export const isMobileImPlatform = (value: unknown): value is MobileImPlatform =>
  readOneOf(value, MOBILE_IM_PLATFORMS) !== null

/**
 * These prefixes sit inside pluginId and tell the two app kinds from ordinary plugins. Code that
 * shows or looks up the bare id slices them off by their length.
 */
export const LOCAL_APP_PREFIX = 'local-app:'
export const MCP_APP_PREFIX = 'mcp-app:'
/** Runs that a hook started are no automation. */
export const HOOK_SCHEDULE_ID_PREFIX = 'hook:'
const MAX_NAME_LENGTH = 80

/** A name from outside on one line, without the brackets in which names are shown. */
export function sanitizeSourceName(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined
  // Control characters turn into spaces before runs of whitespace are joined, so "a", a null
  // character, a line feed and "「b」" end as a "b" with a single space. Trimming comes last, and a
  // name of nothing but whitespace ends as undefined.
  const name = value
    .replace(/[\p{Cc}\u2028\u2029]/gu, ' ')
    .replace(/[「」]/g, '"')
    .replace(/\s+/g, ' ')
    .trim()
  // The limit includes the ellipsis: 80 letters stay whole, 81 become 79 and "…".
  return name === '' ? undefined : ellipsize(name, MAX_NAME_LENGTH)
}

export function readMessageSourceDevice(agentMeta: unknown): MessageSourceDevice | undefined {
  const device = asRecord(asRecord(agentMeta)?.sourceDevice)
  const deviceId = readTrimmed(device?.deviceId)
  const platform = readOneOf(device?.platform, ['mobile', 'desktop'])
  // Both the id and a known platform are required. The name is optional, and its key is left out
  // instead of being set to undefined.
  return deviceId && platform
    ? { deviceId, platform, ...optionalMember('name', sanitizeSourceName(device?.name)) }
    : undefined
}

export function readMessageSourcePlugin(agentMeta: unknown): MessageSourcePlugin | undefined {
  const plugin = asRecord(asRecord(agentMeta)?.sourcePlugin)
  const pluginId = readTrimmed(plugin?.pluginId)
  return pluginId ? { pluginId, ...optionalMember('name', sanitizeSourceName(plugin?.name)) } : undefined
}

export function readMessageSourceGroup(agentMeta: unknown): MessageSourceGroup | undefined {
  const group = asRecord(asRecord(agentMeta)?.sourceGroup)
  const groupId = readTrimmed(group?.groupId)
  return groupId ? { groupId, ...optionalMember('name', sanitizeSourceName(group?.name)) } : undefined
}

/**
 * Group and speaker ids are required together, since a speaker without a group, or the reverse,
 * cannot be described. Missing names do not matter.
 */
function readSpeaker(value: unknown): MessageSourceGroupSpeaker | undefined {
  const speaker = asRecord(value)
  const groupId = readTrimmed(speaker?.groupId)
  const speakerId = readTrimmed(speaker?.speakerId)
  if (!groupId || !speakerId) return undefined
  const groupName = optionalMember('groupName', sanitizeSourceName(speaker?.groupName))
  return {
    groupId,
    ...groupName,
    speakerId,
    ...optionalMember('speakerName', sanitizeSourceName(speaker?.speakerName)),
  }
}
/**
 * This and the next reader take the origin record, whereas the device, plugin and group readers
 * take the whole metadata.
 */
export const readMessageSourceGroupThread = (origin: unknown) => readSpeaker(asRecord(origin)?.groupThread)
export const readMessageSourceGroupRequest = (origin: unknown) => readSpeaker(asRecord(origin)?.groupRequest)

export function isHookSchedulerOrigin(origin: unknown): boolean {
  const record = asRecord(origin)
  // The id counts only under a scheduler origin, so the same text in another kind of origin is no
  // hook run.
  const id = record?.kind === 'scheduler' ? record.scheduleId : null
  return typeof id === 'string' && id.startsWith(HOOK_SCHEDULE_ID_PREFIX)
}

/** How many workers' messages the team's bridge delivered at once. */
export function brumeAutoBridgeBatchCount(origin: unknown): number | undefined {
  const record = asRecord(origin)
  if (record?.kind !== 'brume' || record.autoBridge !== true) return undefined
  // The minimum is 2, so a count of 1 gives undefined just like a message that was not bridged.
  // messageSourceIdEntries relies on this to still link a single report to its session.
  return readInteger(record.autoBridgeBatchCount, 2) ?? undefined
}

/** Who sent a message, when that was not its session's owner. */
export function messageSourceSenderFromMeta(agentMeta: unknown): MessageSourceSender | undefined {
  const meta = asRecord(agentMeta)
  // The plugin is tried first and wins even when the origin is a session. After it come a session
  // origin and then the author of a shared task; the first match ends the search.
  const plugin = readMessageSourcePlugin(meta)
  if (plugin) return { kind: 'plugin', ...plugin }
  const origin = asRecord(meta?.origin)
  if (origin?.kind === 'session') return sessionSender(meta, origin)
  const author = asRecord(meta?.sharedTaskAuthor)
  const memberId = readTrimmed(author?.memberId)
  // The display name is only trimmed here. The notes clean it later, when formatSourceRef builds
  // the reference.
  return memberId
    ? { kind: 'shared-member', memberId, ...optionalMember('name', readTrimmed(author?.displayName)) }
    : undefined
}

/**
 * The group comes from the metadata, the other members from the origin. A bot name without a bot
 * id is dropped, because spreading an empty botId adds nothing.
 */
function sessionSender(meta: UnknownRecord | null, origin: UnknownRecord): MessageSourceSender {
  const botId = readTrimmed(origin.senderBotId)
  return {
    kind: 'session',
    ...optionalMember('group', readMessageSourceGroup(meta)),
    ...optionalMember('groupThread', readMessageSourceGroupThread(origin)),
    ...optionalMember('groupRequest', readMessageSourceGroupRequest(origin)),
    ...optionalMember('sessionId', readTrimmed(origin.senderSessionId)),
    ...optionalMember('title', readTrimmed(origin.senderSessionTitle)),
    ...optionalMember('botId', botId),
    ...(botId && optionalMember('botName', readTrimmed(origin.senderBotName))),
  }
}

/** The ids by which the senders of a message can be found. */
export function messageSourceIdEntries(agentMeta: unknown): MessageSourceIdEntry[] {
  // Returns a list of one or none, so a missing id vanishes when the lists are spread together.
  const entry = (kind: MessageSourceIdEntry['kind'], id: string | null | undefined) => (id ? [{ kind, id }] : [])
  const sender = messageSourceSenderFromMeta(agentMeta)
  if (sender?.kind === 'plugin') {
    const { pluginId } = sender
    if (pluginId.startsWith(LOCAL_APP_PREFIX)) return entry('localApp', pluginId.slice(LOCAL_APP_PREFIX.length))
    if (pluginId.startsWith(MCP_APP_PREFIX)) return entry('mcpApp', pluginId.slice(MCP_APP_PREFIX.length))
    return entry('plugin', pluginId)
  }
  if (sender?.kind === 'shared-member') return entry('member', sender.memberId)
  // Only session senders are left here. One message can give several entries: the speakers in a
  // group first, then the bot, then the session.
  if (sender)
    return [
      ...entry('member', sender.groupThread?.speakerId),
      ...entry('member', sender.groupRequest?.speakerId),
      ...entry('teammate', sender.botId),
      ...entry('session', sender.sessionId),
    ]
  // Reached only without a sender. Schedule "1" gives an automation entry, while "hook:1" gives
  // none.
  const origin = asRecord(asRecord(agentMeta)?.origin)
  // A batch of two or more workers gets no entry, as the single senderSessionId could not stand
  // for them all.
  if (origin?.kind === 'brume' && brumeAutoBridgeBatchCount(origin) === undefined)
    return entry('session', readTrimmed(origin.senderSessionId))
  if (origin?.kind === 'scheduler' && !isHookSchedulerOrigin(origin))
    return entry('automation', readTrimmed(origin.scheduleId))
  return []
}

/** A message sent from the very device that shows it needs no label. */
export function shouldShowSourceDevice(
  device: MessageSourceDevice | undefined,
  viewerDeviceId?: string | null,
): boolean {
  // While the viewing device is unknown the label is shown, since the two ids cannot be compared.
  return device !== undefined && (!viewerDeviceId || viewerDeviceId !== device.deviceId)
}

export interface SourceSessionTarget {
  deviceId?: string
  sessionId: string
}

/** Reads "device::session", or the id of a session alone. */
export function parseSourceSessionTarget(text: string | null | undefined): SourceSessionTarget | null {
  if (!text) return null
  // Only the first separator splits, so "d::s::t" means device "d" and session "s::t".
  const at = text.indexOf('::')
  if (at < 0) return { sessionId: text }
  // An empty half makes the whole text invalid: both "::s" and "d::" give null.
  return at === 0 || at + 2 === text.length ? null : { deviceId: text.slice(0, at), sessionId: text.slice(at + 2) }
}

/**
 * Empty or malformed text counts as not crossing devices, because no device id can be read from
 * it.
 */
export const isCrossDeviceSourceSessionId = (text: string | null | undefined) =>
  parseSourceSessionTarget(text)?.deviceId !== undefined
