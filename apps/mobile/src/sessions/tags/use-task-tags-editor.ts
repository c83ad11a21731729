/*
 * Creates one tags editor for a task and feeds it from three sides: the computer's catalogue as it
 * is pushed, the task's own tags as the session store has them, and a load whenever the connection
 * or presence changes. Requests go out over the device link after a check that the computer is
 * online.
 */
import { useEffect, useRef, useState } from 'react'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import {
  useDeviceConnection,
  useDeviceLinkState,
  useLatestDeviceLink,
} from '@/device-link/provider/device-link-context'
import { subscribeRemoteTaskTagsChanged } from '@/device-link/provider/push-listeners'
import { readTaskTagCatalog } from '@/device-link/provider/task-tag-catalog'
import { normalizeTaskTags } from '@/labels/tasks/task-tags'
import { CodedError } from '@/lib/coded-error'
import type { RemoteSession } from '../store/remote-session'
import { useRemoteSessionDetail } from '../store/use-session-store'
import { TaskTagsEditor } from './task-tags-editor'

const CHANNEL = 'local-db:task-tags:execute'

/** The tags of one task, kept in step with its computer as long as they show. */
export function useTaskTagsEditor(session: RemoteSession, deviceId: string, isReadOnly: boolean): TaskTagsEditor {
  const link = useLatestDeviceLink()
  const { status, connectionEpoch } = useDeviceConnection(deviceId)
  const isPresent = useDeviceLinkState(({ getPresenceAvailability }) => getPresenceAvailability(deviceId))
  // The editor outlives many renders, so it asks this ref instead of keeping the first value.
  const readOnly = useRef(isReadOnly)
  readOnly.current = isReadOnly
  // Made once, so account, computer and task stay those of the first render; another task or
  // computer needs a new mount.
  const [editor] = useState(() => {
    const ownerId = getMobileAuthOwner().accountId
    const preSend = () => {
      const { getConnectionState, getPresenceAvailability } = link()
      // Presence has to be exactly true; an unknown one counts as offline.
      const isOnline = getConnectionState(deviceId).status === 'online' && getPresenceAvailability(deviceId) === true
      if (!isOnline) throw new CodedError('OFFLINE')
    }
    return new TaskTagsEditor(
      {
        ...{ sessionId: session.id, deviceId, ownerId },
        execute: async (request) => link().invoke(deviceId, CHANNEL, [request], { preSend }),
        isReadOnly: () => readOnly.current,
      },
      readTaskTagCatalog(ownerId, deviceId),
      normalizeTaskTags(session.tags),
    )
  })
  useEffect(() => {
    editor.open()
    const stopFollowing = subscribeRemoteTaskTagsChanged((source, tags) => {
      // Pushes from other computers come through the same subscription and are passed over.
      if (source === deviceId) editor.noteCatalogue(tags)
    })
    return () => {
      stopFollowing()
      editor.close()
    }
  }, [editor, deviceId])
  // Without a connection the user is told at once why there are no tags.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new connection, or a computer that was away, may have news
  useEffect(() => {
    // Effects run in the order they are written, so the editor is open before its first load.
    if (status !== 'connecting') void editor.load()
  }, [editor, status, connectionEpoch, isPresent])
  // The session that was passed in serves until the store has details of its own.
  const live = useRemoteSessionDetail(deviceId, session.id)?.tags ?? session.tags
  useEffect(() => editor.noteOwn(normalizeTaskTags(live)), [editor, live])
  return editor
}
