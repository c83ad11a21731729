/*
 * Reads a task's followers from the resource cache, re-renders when that cache reports a change,
 * and joins their names for display.
 */
import { useSyncExternalStore } from 'react'
import { useAuth } from '@/auth/auth-context'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { subscribeRemoteResourceCache } from '@/resources/remote-resource-snapshot'
import { resolveRemoteText } from '@/resources/remote-text'
import { cachedTaskFollowers } from '@/resources/task-followers'
import type { RemoteSession } from '@/sessions/store/remote-session'

/** The bots that follow a task. Nobody follows one that is put away. */
export function useTaskFollowers({ id, status, deviceLinkDeviceId }: RemoteSession): readonly RemoteCollectionRow[] {
  const userId = useAuth().user?.id ?? ''
  // Any status but 'active' blanks the device id, which is how a task that is put away ends up
  // without followers.
  const deviceId = status === 'active' ? (deviceLinkDeviceId ?? '') : ''
  // React compares snapshots by identity, so the cache must return the same array until something
  // changes; a fresh array on each read would render without end.
  return useSyncExternalStore(subscribeRemoteResourceCache, () => cachedTaskFollowers(userId, deviceId, id))
}

/**
 * Chinese and Japanese take the ideographic comma: 'zh-CN' gives A、B, 'en' gives A, B.
 */
export const taskFollowerNames = (followers: readonly RemoteCollectionRow[], language: string): string =>
  followers
    .map(({ item }) => resolveRemoteText(item.display.title, language))
    .join(/^(zh|ja)/.test(language) ? '、' : ', ')
