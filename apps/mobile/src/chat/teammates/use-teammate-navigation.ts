/*
 * Decides which screen a teammate opens and prepares that screen's data before going there. A bot
 * with a known conversation leads to its session; other rows lead to the resource page, which can
 * look further. The hook adds a preview session to the store where needed and then pushes the same
 * route.
 */
import { useCallback, useRef } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { conversationSessionId, type RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import { type Push, useGuardedPush } from '@/ui/navigation/guarded-push'
import type { RouteRecord } from '@/ui/navigation/task-list-destinations'

/** Where a teammate is met: in its conversation, or where that is still to be found. */
export function teammateResourceRoute(row: RemoteCollectionRow, language: string): RouteRecord {
  const { deviceId, deviceName } = row.host
  const { collectionId, kind, id } = row.item.ref
  const sessionId = conversationSessionId(row)
  if (kind === 'bot' && sessionId) {
    // The origin travels along, so the session screen can tell from which resource it was opened.
    const origin = { resourceCollectionId: collectionId, resourceKind: kind, resourceId: id }
    return { pathname: '/sessions/[sessionId]', params: { sessionId, deviceId, deviceName, ...origin } }
  }
  const title = resolveRemoteText(row.item.display.title, language)
  const resource = { collectionId, resourceId: id, resourceKind: kind, title }
  return { pathname: '/resources/[collectionId]/[resourceId]', params: { ...resource, deviceId, deviceName } }
}

/** How teammates are opened, from wherever they are listed. */
export function useTeammateNavigation(navigate?: Push) {
  const guarded = useGuardedPush()
  const { language } = useTranslation()
  // Navigation and language are read at the moment of the press. That lets `openTeammate` keep one
  // identity for list rows although both may change between renders.
  const latest = useRef({ push: navigate ?? guarded, language })
  latest.current = { push: navigate ?? guarded, language }
  const openTeammate = useCallback((row: RemoteCollectionRow) => {
    const { push, language: locale } = latest.current
    const sessionId = conversationSessionId(row)
    const { deviceId, deviceName } = row.host
    if (row.item.ref.kind !== 'bot') return
    // The conversation opens at once, before its computer has said more of it.
    if (sessionId && !remoteSessionStore.getSessionDeviceId(sessionId))
      remoteSessionStore.upsertDeviceSession(deviceId, deviceName, previewOf(row, sessionId, locale))
    push(teammateResourceRoute(row, locale))
  }, [])
  return { openTeammate }
}

function previewOf({ item }: RemoteCollectionRow, id: string, language: string) {
  const { title, timestamp = 0 } = item.display
  // A row without a timestamp gets 0 and so the start of 1970. `toISOString` throws on an invalid
  // date, so the timestamp has to be a valid number of milliseconds.
  const time = new Date(timestamp).toISOString()
  const times = { createdAt: time, updatedAt: time }
  return { id, title: resolveRemoteText(title, language), status: 'active' as const, source: 'bot', ...times }
}
