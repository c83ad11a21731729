import type { RemoteCollectionRow } from './remote-collection-rows'
import { peekRemoteResourceSnapshot } from './remote-resource-snapshot'
import { resolveRemoteText } from './remote-text'

type FollowerIndex = ReadonlyMap<string, readonly RemoteCollectionRow[]>
const NOBODY: readonly RemoteCollectionRow[] = []
/** One for each list of teammates, so that rows of the home get the same answer until the list changes. */
const indexes = new WeakMap<readonly RemoteCollectionRow[], FollowerIndex>()

/** The bots that follow a task, as the phone last saw them. */
export function cachedTaskFollowers(
  userId: string,
  deviceId: string,
  sessionId: string,
): readonly RemoteCollectionRow[] {
  const teammates = userId && deviceId ? peekRemoteResourceSnapshot(userId)?.items.teammates : undefined
  if (!teammates) return NOBODY
  const index = indexes.get(teammates) ?? buildIndex(teammates)
  indexes.set(teammates, index)
  return index.get(taskKey(deviceId, sessionId)) ?? NOBODY
}

const taskKey = (deviceId: string, sessionId: string) => JSON.stringify([deviceId, sessionId])

function buildIndex(teammates: readonly RemoteCollectionRow[]): FollowerIndex {
  const index = new Map<string, RemoteCollectionRow[]>()
  const title = ({ item }: RemoteCollectionRow) => resolveRemoteText(item.display.title)
  for (const row of [...teammates].sort((a, b) => title(a).localeCompare(title(b)))) {
    if (row.item.ref.kind !== 'bot') continue
    const followed = row.item.links.flatMap(({ rel, target }) =>
      rel === 'following' && target.kind === 'session' ? [taskKey(row.host.deviceId, target.sessionId)] : [],
    )
    for (const key of new Set(followed)) index.set(key, [...(index.get(key) ?? []), row])
  }
  return index
}
