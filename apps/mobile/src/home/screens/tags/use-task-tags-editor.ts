/*
 * Creates one TaskTagsEditor per mount and feeds it from three sides: the catalogue pushed by the
 * computer, a load on each new connection, and the task's own tags from the store. Requests of the
 * editor go out through the device link.
 */
import { useEffect, useRef, useState } from 'react'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import { subscribeRemoteTaskTagsChanged } from '@/device-link/provider/push-listeners'
import { readTaskTagCatalog } from '@/device-link/provider/task-tag-catalog'
import { CodedError } from '@/lib/coded-error'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { useRemoteSessionDetail } from '@/sessions/store/use-session-store'
import { normalizeTaskTags } from '../../data/tasks/task-tags'
import { TaskTagsEditor } from './task-tags-editor'

const CHANNEL = 'local-db:task-tags:execute'

/** The tags of one task, kept in step with its computer as long as they show. */
export function useTaskTagsEditor(session: RemoteSession, deviceId: string, isReadOnly: boolean): TaskTagsEditor {
  const link = useDeviceLink(deviceId)
  const { status, connectionEpoch } = link
  // The editor outlives many renders, so its callbacks read the link and the read-only flag from
  // here; captured values would stay those of the first render.
  const latest = useRef({ link, isReadOnly })
  latest.current = { link, isReadOnly }
  // The initializer runs once, so the session id, device and owner are fixed for this mount.
  // Another task needs a new mount.
  const [editor] = useState(() => {
    const ownerId = getMobileAuthOwner().accountId
    // Presence must be exactly true; null, where it is not known, counts as offline too.
    const preSend = () => {
      const { status: now, getPresenceAvailability } = latest.current.link
      if (now !== 'online' || getPresenceAvailability(deviceId) !== true) throw new CodedError('OFFLINE')
    }
    return new TaskTagsEditor(
      {
        ...{ sessionId: session.id, deviceId, ownerId },
        execute: async (request) => latest.current.link.invoke(deviceId, CHANNEL, [request], { preSend }),
        isReadOnly: () => latest.current.isReadOnly,
      },
      readTaskTagCatalog(ownerId, deviceId),
      normalizeTaskTags(session.tags),
    )
  })
  useEffect(() => {
    editor.open()
    const stopFollowing = subscribeRemoteTaskTagsChanged((source, tags) => {
      if (source === deviceId) editor.noteCatalogue(tags)
    })
    return () => {
      stopFollowing()
      editor.close()
    }
  }, [editor, deviceId])
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new connection may have missed a change
  useEffect(() => {
    if (status === 'online') void editor.load()
  }, [editor, status, connectionEpoch])
  // Tags from the store's detail win; the session prop serves until there are some.
  const live = useRemoteSessionDetail(deviceId, session.id)?.tags ?? session.tags
  useEffect(() => editor.noteOwn(normalizeTaskTags(live)), [editor, live])
  return editor
}
