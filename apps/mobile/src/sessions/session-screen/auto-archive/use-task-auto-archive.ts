/*
 * Archives a task when a plugin card asks for it, or hands it to autoArchiveLeftTask when the user
 * leaves. One effect listens for requests; another enables auto-archive while the user is on the
 * task and decides in its cleanup, with what was seen and which cards are armed. A third reports
 * the user's last message.
 */
import { useIsFocused, usePathname } from 'expo-router'
import { useEffect, useRef } from 'react'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useStore } from '@/lib/use-store'
import { autoArchiveLeftTask } from '../../session-actions/archive-left-task'
import { lastUserAuthoredClientId, taskAutoArchive } from '../../session-actions/task-auto-archive'
import { useSessionMeta } from '../menu/use-session-meta'
import { useSessionScreen } from '../session-screen-context'

/** A screen over the task, such as its files, is not a way out of it; the screen of another task is. */
export function isOtherTaskPath(path: string, sessionId: string): boolean {
  // For '/sessions/a%20b/files' the segment is 'a%20b', which decodes to 'a b' and is then
  // compared with the id.
  const segment = /^\/sessions\/([^/]+)/.exec(path)?.[1]
  if (segment === undefined) return false
  try {
    return decodeURIComponent(segment) !== sessionId
  } catch {
    // A malformed percent escape makes decodeURIComponent throw; such a path counts as another
    // task.
    return true
  }
}

/** Lets cards of plugins send the task into the archive: at once on a press, or when the user leaves it. */
export function useTaskAutoArchive(): void {
  const { place, session, sync, conversation } = useSessionScreen()
  const { deviceId, sessionId } = place
  const { invoke } = useDeviceLinkOperations()
  const patch = useSessionMeta()
  const focused = useIsFocused()
  const path = usePathname()
  const latest = useRef({ session, invoke, patch })
  // Refreshed on every render so that the effects need not restart for new callbacks. A session
  // that goes missing keeps its last known value for the cleanup.
  latest.current = { session: session ?? latest.current.session, invoke, patch }
  const isOnTask = session?.status === 'active' && (focused || !isOtherTaskPath(path, sessionId))

  useEffect(
    () =>
      taskAutoArchive.onArchiveRequest((requested) => {
        if (requested === sessionId) void latest.current.patch({ status: 'archived' })
      }),
    [sessionId],
  )
  useEffect(() => {
    if (!isOnTask) return
    const owner = getMobileAuthOwner()
    const release = taskAutoArchive.enable(sessionId)
    return () => {
      // Both are read before release ends the enabling.
      const wasSeen = taskAutoArchive.takeSeen(sessionId)
      const cards = taskAutoArchive.armedCards(sessionId)
      release()
      const { session: left, invoke: call } = latest.current
      if (wasSeen && left) void autoArchiveLeftTask({ session: left, deviceId, invoke: call, cards, owner })
    }
  }, [isOnTask, sessionId, deviceId])

  const lastMessage = useStore(conversation, (shown) => (shown ? lastUserAuthoredClientId(shown.messages) : null))
  useEffect(() => {
    if (sync.isHistoryLoaded) taskAutoArchive.noteUserMessage(sessionId, lastMessage)
  }, [sync.isHistoryLoaded, sessionId, lastMessage])
}
