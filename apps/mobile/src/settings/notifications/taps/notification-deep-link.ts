import { asRecord, readText, type UnknownRecord } from '@/lib/read-record'

const GROUPS = '/companions/groups/'
const SESSIONS = '/sessions/'
const MAX_ID_LENGTH = 256
const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i
/** Parts of a path that lead somewhere else, and the one of a task that does not exist yet. */
const NOT_AN_ID = new Set(['', '.', '..', 'new'])

/** The route that a notification's payload names; null for anything but a task or a group. */
export function parseNotificationDeepLink(payload: unknown): string | null {
  const link = readText(asRecord(payload)?.deepLink)
  if (!link || link.includes('://') || link.startsWith('//')) return null
  if (link.startsWith(GROUPS)) return readGroupLink(link)
  return link.startsWith(SESSIONS) && isSessionLink(link) ? link : null
}

/** The route of a notification that was tapped or has just arrived, wherever the push service has put it. */
export function parseNotificationResponseDeepLink(response: unknown): string | null {
  const request = asRecord(asRecord(asRecord(response)?.notification)?.request)
  if (!request) return null
  const payloads = [asRecord(request.content)?.data, asRecord(request.trigger)?.payload]
  for (const payload of payloads.map(asRecord)) {
    if (!payload) continue
    const link =
      parseNotificationDeepLink(payload) ??
      parseNotificationDeepLink(payload.body) ??
      parseNotificationDeepLink(payload.data)
    if (link) return link
  }
  return null
}

/** The route with the mark of the one notification that opened it. */
export function notificationRecoveryRoute(route: string, key: string): string {
  const [, path = '', query = '', fragment = ''] = /^([^?#]*)\??([^#]*)(.*)$/s.exec(route) ?? []
  const parameters = new URLSearchParams(query)
  parameters.set('notificationResponse', key)
  return `${path}?${parameters}${fragment}`
}

/** One part behind the prefix: routers read "/sessions/../settings" as another screen, also when it is escaped. */
function isSessionLink(link: string): boolean {
  const [segment = ''] = link.slice(SESSIONS.length).split(/[?#]/)
  const id = decode(segment)
  return id !== null && !/[/\\]/.test(id) && !NOT_AN_ID.has(id)
}

function decode(segment: string): string | null {
  try {
    return decodeURIComponent(segment)
  } catch {
    return null
  }
}

function isPlainId(id: string): boolean {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what must not be there
  return id !== '' && id.length <= MAX_ID_LENGTH && !/[\u0000-\u001f\u007f]/.test(id)
}

function readGroupLink(link: string): string | null {
  const [, segment = '', query = ''] = /^([^/?#]+)\?([^#]*)$/.exec(link.slice(GROUPS.length)) ?? []
  const groupId = decode(segment)
  if (!groupId || !isPlainId(groupId) || groupId === '.' || groupId === '..' || encode(groupId) !== segment) return null
  const fields = readQuery(query)
  if (!fields) return null
  const { deviceId, messageId, threadRootId } = fields
  const isNamed = deviceId || (messageId && UUID.test(groupId))
  if (!isNamed || (deviceId !== undefined && !isPlainId(deviceId))) return null
  if (messageId !== undefined && !UUID.test(messageId)) return null
  if (threadRootId !== undefined && !(messageId && UUID.test(threadRootId))) return null
  const given = Object.entries({ deviceId, messageId, threadRootId }).filter(([, value]) => value !== undefined)
  return `${GROUPS}${segment}?${new URLSearchParams(given as [string, string][])}`
}

/** An id with half of a surrogate pair can't be written into an address. */
function encode(id: string): string | null {
  try {
    return encodeURIComponent(id)
  } catch {
    return null
  }
}

function readQuery(query: string): Partial<Record<'deviceId' | 'messageId' | 'threadRootId', string>> | null {
  const fields: UnknownRecord = {}
  for (const [name, value] of new URLSearchParams(query)) {
    if (!['deviceId', 'messageId', 'threadRootId'].includes(name) || name in fields) return null
    fields[name] = value
  }
  return fields
}
