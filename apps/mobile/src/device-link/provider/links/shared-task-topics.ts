import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'

/** A guest of a shared task follows single sessions, never the owner's whole list. */
export function sharedTaskTopics(deviceId: string, topics: readonly string[]): readonly string[] {
  return isSharedTaskPeer(deviceId) ? topics.filter((topic) => topic !== 'sessions') : topics
}
