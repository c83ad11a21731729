import { SHARE_INTAKE_PATH } from 'tamber-shared/links'
import { WECHAT_APP_ID, WECHAT_UNIVERSAL_LINK } from '@/auth/build-config'
import { receiveIncomingShares } from '@/incoming-shares/receive-shares'
import { isChatInviteLinkPath, receiveChatInviteLink } from '@/invitations/chat-invite'
import { routePathOf } from '@/invitations/link-paths'
import {
  isProviderShareLinkPath,
  PROVIDER_SHARE_LINK_ROUTE,
  receiveProviderShareLinkIntent,
} from '@/invitations/provider-share-link'
import { isRelayJoinPath, RELAY_JOIN_ROUTE, receiveRelayJoinIntent } from '@/invitations/relay-join'
import {
  clearSharedTaskInvitationIntent,
  receiveSharedTaskInvitationIntent,
} from '@/invitations/shared-task-invitation'
import { parseSessionDeepLinkUrl, type SessionDeepLink } from '@/sessions/rich-text/links/session-links'
import { isWechatSdkCallback } from './wechat-callback'

const SHARED_SESSION_ROUTE = '/shared-session'
const SHARED_TASK_PATHS = ['/shared-session', '/shared-task/join']

interface IncomingLink {
  path: string
  /** The link started the app. */
  initial: boolean
}

/** The route that a link from outside leads to; null when the app stays where it is. */
export function redirectSystemPath(link: IncomingLink): string | null {
  const stay = link.initial ? '/' : null
  try {
    return redirect(link, stay)
  } catch {
    if (isChatInviteLinkPath(link.path)) return stay
    if (isProviderShareLinkPath(link.path)) return PROVIDER_SHARE_LINK_ROUTE
    return isRelayJoinPath(link.path) ? RELAY_JOIN_ROUTE : link.path
  }
}

/** What the app itself copies as the link to a task, or to a message of it. */
function taskRoute({ sessionId, deviceId, messageClientId }: SessionDeepLink): string {
  const query = new URLSearchParams(deviceId && { deviceId })
  if (messageClientId) {
    query.set('focusClientId', messageClientId)
    // The same message can be looked for again.
    query.set('focusRequestKey', String(Date.now()))
  }
  return `/sessions/${encodeURIComponent(sessionId)}?${query}`
}

function redirect({ path }: IncomingLink, stay: string | null): string | null {
  if (isWechatSdkCallback(path, { appId: WECHAT_APP_ID, universalLink: WECHAT_UNIVERSAL_LINK })) return '/'
  if (receiveChatInviteLink(path)) return stay
  if (receiveProviderShareLinkIntent(path)) return PROVIDER_SHARE_LINK_ROUTE
  if (receiveRelayJoinIntent(path)) return RELAY_JOIN_ROUTE
  const isBarePath = SHARED_TASK_PATHS.some((known) => path.startsWith(`${known}?`))
  if (receiveSharedTaskInvitationIntent(isBarePath ? `zephyn:/${path}` : path)) return SHARED_SESSION_ROUTE
  const task = parseSessionDeepLinkUrl(path)
  if (task) return taskRoute(task)
  const route = routePathOf(path)
  // The app may have been in front all the time, as in a split screen.
  if (route === SHARE_INTAKE_PATH) void receiveIncomingShares()
  // Sign-in and shares open what they need by themselves.
  if (route === '/auth' || route === SHARE_INTAKE_PATH) return stay
  if (!SHARED_TASK_PATHS.includes(route)) return path
  clearSharedTaskInvitationIntent()
  return SHARED_SESSION_ROUTE
}
