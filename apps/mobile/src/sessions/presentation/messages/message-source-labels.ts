/*
 * Words the labels that say where a message came from: a device, plugin, automation, session,
 * teammate or chat platform. Each function picks a translation key by what is known and falls back
 * to a general label when a name is missing. Device labels also need the list of known devices,
 * both to prefer a current name and to tell apart devices that share one.
 */
import { memoizedTranslation as text } from '@/i18n/presentation-localizer'
import {
  LOCAL_APP_PREFIX,
  MCP_APP_PREFIX,
  type MessageSourceDevice,
  type MessageSourceIdEntry,
  type MessageSourcePlugin,
  type MobileImPlatform,
  messageSourceIdEntries,
  sanitizeSourceName,
} from './message-source'

/** A device of the account, as the phone knows it. */
export interface KnownDevice {
  deviceId: string
  name?: string | null
}

export const shortDeviceId = (deviceId: string) => deviceId.slice(0, 6)

/** The device's name, with a piece of its id when another device has the same. */
export function sourceDeviceDisplayName(
  { deviceId, name: ownName }: Pick<MessageSourceDevice, 'deviceId' | 'name'>,
  knownDevices: readonly KnownDevice[],
): string | undefined {
  const known = knownDevices.find((device) => device.deviceId === deviceId)
  // The name in the known list wins over the one the message carries, so a renamed device shows
  // its present name on old messages too.
  const name = sanitizeSourceName(known?.name) ?? ownName
  if (!name) return undefined
  const fold = (value: string | null | undefined) => (value ?? '').trim().toLocaleLowerCase()
  // The device itself is left out, or it would clash with its own name. Case and outer spaces are
  // ignored: beside a device called `phone `, the device `abcdef123` named `Phone` reads as `Phone
  // (abcdef)`.
  const isTaken = knownDevices.some((device) => device.deviceId !== deviceId && fold(device.name) === fold(name))
  return isTaken ? `${name} (${shortDeviceId(deviceId)})` : name
}

export function sourceDeviceLabel(device: MessageSourceDevice, knownDevices: readonly KnownDevice[]): string {
  const name = sourceDeviceDisplayName(device, knownDevices)
  // Any platform but `mobile` reads as a desktop. The word becomes part of the key, so each
  // platform needs a key with and without `Named`.
  const platform = device.platform === 'mobile' ? 'Mobile' : 'Desktop'
  return name
    ? text(`message.renderer.sourceDevice${platform}Named`, { name })
    : text(`message.renderer.sourceDevice${platform}`)
}

/** An empty list proves nothing. */
export function isSourceDeviceRemoved(deviceId: string, knownDevices: readonly KnownDevice[]): boolean {
  return knownDevices.length > 0 && !knownDevices.some((device) => device.deviceId === deviceId)
}

/**
 * An app without a name shows its id with the prefix cut off, while a plain plugin without one
 * gets the general label and no id.
 */
export function sourcePluginLabel({ pluginId, name }: MessageSourcePlugin): string {
  if (pluginId.startsWith(LOCAL_APP_PREFIX))
    return text('message.renderer.sourceLocalApp', { name: name ?? pluginId.slice(LOCAL_APP_PREFIX.length) })
  if (pluginId.startsWith(MCP_APP_PREFIX))
    return text('mcpApps.messageSource', { name: name ?? pluginId.slice(MCP_APP_PREFIX.length) })
  return name ? text('message.renderer.sourcePluginNamed', { name }) : text('message.renderer.sourcePlugin')
}

export function automationOriginLabel({ scheduleName }: { scheduleName?: string }): string {
  return scheduleName
    ? text('message.renderer.automationOriginNamed', { name: scheduleName })
    : text('message.renderer.automationOrigin')
}

export function sessionOriginLabel(origin: { senderBotName?: string; senderSessionTitle?: string }): string {
  // The bot's name comes before the session's title when both are known.
  if (origin.senderBotName) return text('message.renderer.botOriginNamed', { name: origin.senderBotName })
  if (origin.senderSessionTitle) return text('message.renderer.sessionOriginNamed', { name: origin.senderSessionTitle })
  return text('message.renderer.sessionOrigin')
}

/** The title of a message between a team's lead and its workers. */
export function brumeMessageTitle(source: 'lead' | 'worker', role?: unknown, count?: number): string {
  // A count wins over the source and the role; zero counts as none and goes on to the labels
  // below.
  if (count) return text('interaction.collab.fromWorkerBatch', { count })
  if (source === 'lead') return text('interaction.collab.fromLead')
  const name = sanitizeSourceName(role)
  // A role that just says `lead` or `worker`, in any case, adds nothing to the title, so it gets
  // the unnamed label.
  return name && !/^(?:lead|worker)$/i.test(name)
    ? text('interaction.collab.fromWorkerNamed', { role: name })
    : text('interaction.collab.fromWorker')
}

export function imSourceHeaderTitle(platform: MobileImPlatform): string {
  // The platform's name is translated first and then put into the title, so each platform needs
  // its own key.
  return text('message.renderer.zephynFrom', { platform: text(`message.renderer.imPlatform.${platform}`) })
}

/**
 * The type demands a key for every kind of id, so a new kind does not compile until it has one.
 */
const ID_KEYS: Record<MessageSourceIdEntry['kind'], string> = {
  plugin: 'message.renderer.sourcePluginId',
  mcpApp: 'mcpApps.serverId',
  localApp: 'message.renderer.sourceLocalAppId',
  teammate: 'message.renderer.sourceTeammateId',
  session: 'message.renderer.sourceSessionId',
  automation: 'message.renderer.sourceAutomationId',
  member: 'message.renderer.sourceMemberId',
}

/** One line for each id of the senders. */
export function sourceIdText(agentMeta: unknown): string | undefined {
  const lines = messageSourceIdEntries(agentMeta).map(({ kind, id }) => text(ID_KEYS[kind], { id }))
  // Gives undefined rather than an empty string, so callers can tell that there is nothing to
  // show.
  return lines.length > 0 ? lines.join('\n') : undefined
}
