import { SESSION_LINK_DEVICE_KEY } from 'tamber-shared/links'
import { allDeepLinkSchemes } from '@/auth/brand-identity'

/** A link to a session, or to one message of it. */
export interface SessionDeepLink {
  sessionId: string
  messageClientId?: string
  deviceId?: string
}

const LINK = `(?:${allDeepLinkSchemes().join('|')})://session/`
const LINK_START = new RegExp(`^${LINK}`, 'i')

/** Finds session links in a text one after the other. */
export const createSessionLinkPattern = (): RegExp => new RegExp(`${LINK}[^\\s<>"'\`\\])}]+`, 'gi')

/** Without the punctuation that ends the sentence around the link. */
export const trimSessionLinkMatch = (match: string): string =>
  match.replace(/(?<![.,;:!?*_~，。；：！？、」』）】])[.,;:!?*_~，。；：！？、」』）】]+$/, '')

function decoded(part: string | undefined): string | undefined {
  try {
    return part ? decodeURIComponent(part) || undefined : undefined
  } catch {
    return undefined
  }
}

export function parseSessionDeepLinkUrl(url: string): SessionDeepLink | null {
  const start = LINK_START.exec(url)
  if (!start) return null
  const [path = '', query = ''] = (url.slice(start[0].length).split('#', 1)[0] as string).split('?')
  const sessionId = decoded(path.replace(/(?<!\/)\/+$/, ''))
  if (!sessionId) return null
  const value = (name: string) => {
    const pair = query.split('&').find((candidate) => candidate.startsWith(`${name}=`))
    return decoded(pair?.slice(name.length + 1))
  }
  const messageClientId = value('message')
  const deviceId = value(SESSION_LINK_DEVICE_KEY)
  return { sessionId, ...(messageClientId && { messageClientId }), ...(deviceId && { deviceId }) }
}

/** A dot would end the link where it stands in a text. */
const encoded = (part: string) => encodeURIComponent(part).replaceAll('.', '%2E')

export function buildSessionDeepLinkUrl({ sessionId, messageClientId, deviceId }: SessionDeepLink): string {
  const query = [
    messageClientId && `message=${encoded(messageClientId)}`,
    deviceId && `${SESSION_LINK_DEVICE_KEY}=${encoded(deviceId)}`,
  ].filter(Boolean)
  const link = `${allDeepLinkSchemes()[0]}://session/${encoded(sessionId)}`
  return query.length > 0 ? `${link}?${query.join('&')}` : link
}
