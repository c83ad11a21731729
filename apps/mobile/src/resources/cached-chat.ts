/*
 * Keeps chat rosters and cloud homes inside the user's one resource snapshot, each under its
 * realm. Writers hand over a function from the old snapshot to the new one and spread what they do
 * not change, so other realms and other kinds of data survive. Readers come in pairs: `peek`
 * answers at once and may find no snapshot, `read` waits for it.
 */
import type { AuthRealm } from '@/auth/account-key'
import {
  peekRemoteResourceSnapshot,
  readRemoteResourceSnapshot,
  updateRemoteResourceSnapshot,
} from './remote-resource-snapshot'
import type { ChatRoster, ChatRosterRow, CloudHome } from './snapshot-record'

/** What was last seen of the chat service: the user's rooms, and the companions that it knows. */
export const cacheChatRoster = (
  userId: string,
  realm: AuthRealm,
  items: readonly ChatRosterRow[],
  ids: readonly string[],
): Promise<void> =>
  updateRemoteResourceSnapshot(userId, (snapshot) => ({
    ...snapshot,
    chatRosters: { ...snapshot.chatRosters, [realm]: { items, ids } },
  }))

export const readCachedChatRoster = async (userId: string, realm: AuthRealm): Promise<ChatRoster | undefined> =>
  (await readRemoteResourceSnapshot(userId)).chatRosters?.[realm]

export const peekCachedChatRoster = (userId: string, realm: AuthRealm): ChatRoster | undefined =>
  peekRemoteResourceSnapshot(userId)?.chatRosters?.[realm]

export const hideCachedChatRooms = (userId: string, realm: AuthRealm, hidden: readonly string[]): Promise<void> =>
  updateRemoteResourceSnapshot(userId, (snapshot) => {
    const roster = snapshot.chatRosters?.[realm]
    // Without a roster the snapshot goes back unchanged, so hiding rooms does not create an empty
    // one.
    if (!roster) return snapshot
    // Only the rows are filtered; `ids` stays as it was.
    const items = roster.items.filter(({ item }) => !hidden.includes(item.ref.id))
    return { ...snapshot, chatRosters: { ...snapshot.chatRosters, [realm]: { ...roster, items } } }
  })

/** `isCurrent` keeps out what was asked for an account that has gone. */
export const cacheCloudHome = (
  userId: string,
  realm: AuthRealm,
  home: CloudHome,
  isCurrent: () => boolean,
): Promise<void> =>
  updateRemoteResourceSnapshot(userId, (snapshot) =>
    isCurrent() ? { ...snapshot, cloudHomes: { ...snapshot.cloudHomes, [realm]: home } } : snapshot,
  )

export const patchCachedCloudHome = (
  userId: string,
  realm: AuthRealm,
  changes: Partial<Pick<CloudHome, 'deviceNames' | 'zephynIds'>>,
  isCurrent: () => boolean,
): Promise<void> =>
  updateRemoteResourceSnapshot(userId, (snapshot) => {
    const home = snapshot.cloudHomes?.[realm]
    // Asked inside the update and not at the call, as the account may change in between.
    if (!home || !isCurrent()) return snapshot
    // Fields absent from `changes` keep their cached value.
    return { ...snapshot, cloudHomes: { ...snapshot.cloudHomes, [realm]: { ...home, ...changes } } }
  })

export const peekCachedCloudHome = (userId: string, realm: AuthRealm): CloudHome | undefined =>
  peekRemoteResourceSnapshot(userId)?.cloudHomes?.[realm]

export const readCachedCloudHome = async (userId: string, realm: AuthRealm): Promise<CloudHome | undefined> =>
  (await readRemoteResourceSnapshot(userId)).cloudHomes?.[realm]
