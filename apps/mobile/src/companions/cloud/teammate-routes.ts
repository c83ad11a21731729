import { asRecord } from '@/lib/read-record'
import { conversationSessionId, type RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import type { RouteRecord } from '@/ui/navigation/task-list-destinations'

export interface TeammateIdentity {
  deviceId: string
  collectionId: string
  resourceKind: 'bot'
  resourceId: string
}
interface StackRoute {
  name: string
  params?: object
}

const CONVERSATION = 'sessions/[sessionId]'
const RESOURCE = 'resources/[collectionId]/[resourceId]'
const HOMES = ['devices/index', 'index']

/** Null for what is no companion. */
export const teammateIdentity = ({ host, item: { ref } }: RemoteCollectionRow): TeammateIdentity | null =>
  ref.kind === 'bot'
    ? { deviceId: host.deviceId, collectionId: ref.collectionId, resourceKind: 'bot', resourceId: ref.id }
    : null

/** Where a teammate is met: in its conversation, or where that is still to be found. */
export function teammateResourceRoute(
  row: RemoteCollectionRow,
  language: string,
  companionSettings?: string,
): RouteRecord {
  const { deviceId, deviceName } = row.host
  const { collectionId, kind, id } = row.item.ref
  const sessionId = conversationSessionId(row)
  if (kind === 'bot' && sessionId) {
    const origin = { resourceCollectionId: collectionId, resourceKind: kind, resourceId: id }
    const settings = companionSettings && { companionSettings }
    return { pathname: `/${CONVERSATION}`, params: { sessionId, deviceId, deviceName, ...origin, ...settings } }
  }
  const title = resolveRemoteText(row.item.display.title, language)
  const resource = { collectionId, resourceId: id, resourceKind: kind, title }
  return { pathname: `/${RESOURCE}`, params: { ...resource, deviceId, deviceName } }
}

/** The talk with a companion that its computer does not list. */
export function cloudCompanionRoute(row: RemoteCollectionRow, actorId: string, language: string): RouteRecord {
  const title = resolveRemoteText(row.item.display.title, language)
  const { deviceId, deviceName } = row.host
  return {
    pathname: '/companions/cloud/[actorId]',
    params: { actorId, botId: row.item.ref.id, deviceId, deviceName, title },
  }
}

/** What the conversation's screen shows until the computer has said more of it. */
export function teammateSessionPreview(row: RemoteCollectionRow, userId: string, language: string) {
  const id = row.item.ref.kind === 'bot' ? conversationSessionId(row) : null
  if (!id) return null
  return {
    ...{ id, userId, source: 'bot', title: resolveRemoteText(row.item.display.title, language), cacheSeeded: true },
    ...{ workingDir: null, workspaceKind: 'dialogue', model: '', effort: '', createdAt: '', updatedAt: '' },
    ...{ permissionMode: 'ask', fastMode: false, agentKind: 'cc', status: 'active' as const, userSendAt: null },
  }
}

/** How many screens right below the present one still show this companion. */
export function staleCompanionChatCount(routes: readonly StackRoute[], botId: string, deviceId: string): number {
  const below = routes.slice(0, -1).reverse()
  const isOther = ({ name, params }: StackRoute) => {
    const shown = asRecord(params)
    return ![CONVERSATION, RESOURCE].includes(name) || shown?.resourceId !== botId || shown.deviceId !== deviceId
  }
  const end = below.findIndex(isOther)
  return end < 0 ? below.length : end
}

/** How many screens lie above the nearest home; null where there is none. */
export function homeDismissCount(routes: readonly Pick<StackRoute, 'name'>[]): number | null {
  const at = routes.findLastIndex(({ name }) => HOMES.includes(name))
  return at < 0 ? null : routes.length - 1 - at
}

/** The companions whose name holds the text, each once, the one with the latest word first. */
export function orderedTeammates(
  rows: readonly RemoteCollectionRow[],
  query: string,
  language: string,
): RemoteCollectionRow[] {
  const plain = (text: string) => text.normalize('NFKC').toLocaleLowerCase(language)
  const wanted = plain(query.normalize('NFKC').trim())
  const found = new Map<string, RemoteCollectionRow>()
  for (const row of rows) {
    const identity = teammateIdentity(row)
    if (identity && plain(resolveRemoteText(row.item.display.title, language)).includes(wanted))
      found.set(JSON.stringify(identity), row)
  }
  const timeOf = ({ item }: RemoteCollectionRow) => item.display.timestamp ?? 0
  return [...found.values()].sort((a, b) => timeOf(b) - timeOf(a) || a.key.localeCompare(b.key, language))
}
