/*
 * Gathers who the other side of a session is, from the session's backing resource, the remembered
 * teammates and the device connection. The bot's id is settled first, because the remembered
 * record, and with it name and avatar, is looked up by that id. Before anything is known the
 * result still has its full shape, with empty strings in place of missing values.
 */
import { useEffect, useSyncExternalStore } from 'react'
import { useAuth } from '@/auth/auth-context'
import { BOT_GROUP_TEAMMATES_COLLECTION_ID } from '@/chat/bot-group-collection'
import { useIsDeviceWithinReach } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import type { UnknownRecord } from '@/lib/read-record'
import type { RemoteResource } from '@/resources/remote-resource'
import {
  cachedBotIdForSession,
  readRemoteResourceSnapshot,
  subscribeRemoteResourceCache,
} from '@/resources/remote-resource-snapshot'
import { resolveRemoteText } from '@/resources/remote-text'
import { useRememberedTeammate } from '@/resources/use-remembered-teammate'
import type { BackingResource } from '@/sessions/resource-sessions/use-resource-backed-session'
import type { SessionScreenState } from '@/sessions/session-screen/session-screen-context'

export interface Companion {
  botId: string
  name: string
  avatar?: UnknownRecord
  /** As the phone last saw it listed. */
  resource: RemoteResource | null
  /**
   * Tells of the device that hosts the companion, not of the companion itself.
   */
  online: boolean
  /** The message of the main conversation at which this one hangs. */
  threadRoot: BackingResource['threadRoot']
  /** One of its earlier conversations. */
  isHistory: boolean
}

/** With whom the user talks on this screen. */
export function useCompanion({ place, session, backing }: SessionScreenState): Companion {
  const { deviceId, sessionId } = place
  const { language } = useTranslation()
  const userId = useAuth().user?.id ?? ''
  const online = useIsDeviceWithinReach(deviceId)
  // Starts reading the stored snapshot once per user and not at all without one. The promise is
  // dropped: this hook sees the cache through the subscription below.
  useEffect(() => {
    if (userId) void readRemoteResourceSnapshot(userId)
  }, [userId])
  // Renders anew when the cached id for this session changes, which matters while no backing
  // resource is there to name the bot.
  const remembered = useSyncExternalStore(subscribeRemoteResourceCache, () =>
    cachedBotIdForSession(userId, BOT_GROUP_TEAMMATES_COLLECTION_ID, deviceId, sessionId),
  )
  // The backing resource wins over the cached id. If both are missing, the id is an empty string.
  const botId = backing?.ref.id ?? remembered ?? ''
  const resource = useRememberedTeammate(deviceId, botId)
  // The name falls back with ||, so an empty resolved title also gives way to the session's title.
  return {
    ...{ botId, resource, online, avatar: resource?.display.avatar },
    name: resolveRemoteText(resource?.display.title, language) || (session?.title ?? ''),
    threadRoot: backing?.threadRoot,
    isHistory: backing?.isHistory === true,
  }
}
