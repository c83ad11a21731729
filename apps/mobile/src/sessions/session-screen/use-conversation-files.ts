/*
 * Gathers what a conversation needs to reach the files of its computer: path links, media, long
 * tool inputs, file sources and text previews. All of it goes through the transport of one device
 * and is memoized, so rows that receive these callbacks need not render again until the device,
 * session, folder or host changes. Media objects are the one resource owned here, and they are
 * released when replaced or on unmount.
 */
import { useCallback, useEffect, useMemo } from 'react'
import { absoluteToolFilePath } from 'tamber-shared/tool-calls/tool-result-files'
import { useAuth } from '@/auth/auth-context'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { createMediaObjects } from '@/device-link/media/media-objects'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { accountMediaCache } from '@/files/transfers/account-media-cache'
import type { FileSource } from '@/files/transfers/file-source'
import { useRemoteFiles } from '@/files/transfers/use-remote-files'
import { readText } from '@/lib/read-record'
import { pushRoute } from '@/ui/navigation/guarded-push'
import type { TextFileReader } from '../conversation-view/payload/use-remote-text-file-preview'
import type { MessageRowActions } from '../conversation-view/row-actions'
import { resolveSentAttachmentThumb } from '../outbox/attachments/sent-attachment-thumbs'
import { fetchMobileToolInputDetail } from '../presentation/tools/tool-input-projection'
import type { ChatFilePaths } from '../rich-text/links/chat-file-path-context'
import { toWorkdirRel } from '../rich-text/links/workdir-paths'
import { useRemoteSessionDetail } from '../store/use-session-store'
import { createSessionMedia } from './files/session-media'

/** What a conversation can show of the computer that it runs on: its files, pictures and long inputs. */
export function useConversationFiles(
  place: { deviceId: string; sessionId: string; workdir: string },
  onLongPressPath: ChatFilePaths['onLongPressPath'],
) {
  const { deviceId, sessionId, workdir } = place
  const transport = useMobileTamberTransport(deviceId)
  const { apiFetch } = useAuth()
  // Blank or missing text becomes undefined, so later code has a single form for a session without
  // a remote host.
  const remoteHostId = readText(useRemoteSessionDetail(deviceId, sessionId)?.remoteHostId)?.trim() || undefined
  const objects = useMemo(() => createMediaObjects(apiFetch), [apiFetch])
  const media = useMemo(
    () =>
      createSessionMedia({
        deviceId,
        objects,
        fetchRemoteMedia: transport.fetchRemoteMedia,
        findLocalImage: resolveSentAttachmentThumb,
        // The account is looked up when the cache is opened, not when the media object is made, so
        // the key is the one in force at that moment.
        openCache: () => accountMediaCache(getMobileAuthOwner().accountKey),
      }),
    [deviceId, objects, transport],
  )
  // The release function itself is the cleanup: it runs for the old media when a dependency
  // replaces it, and for the last one on unmount.
  useEffect(() => media.release, [media])
  // Null without a working folder, since relative paths would have nothing to start from.
  const paths = useMemo<ChatFilePaths | null>(
    () =>
      workdir
        ? {
            ...{ deviceId, sessionId, workdir, remoteHostId, onLongPressPath },
            statPath: async (path) => {
              const { kind } = await transport.fs.statPath(path)
              return { kind: String(kind) }
            },
            onOpenPath: ({ kind, relPath, absPath, line }) =>
              pushRoute({
                pathname: kind === 'file' ? '/files/preview/[sessionId]' : '/files/[sessionId]',
                params: {
                  ...{ sessionId, deviceId },
                  ...(relPath === null ? { absPath } : { relPath }),
                  ...(line && { line: String(line) }),
                },
              }),
          }
        : null,
    [deviceId, sessionId, workdir, remoteHostId, transport, onLongPressPath],
  )
  // The projection decides which messages are needed; this only lends it a way to read around a
  // message of this session.
  const onLoadToolInput = useCallback<NonNullable<MessageRowActions['onLoadToolInput']>>(
    (projection) =>
      fetchMobileToolInputDetail(projection, (messageId, range) =>
        transport.aroundMessages(sessionId, messageId, range),
      ),
    [sessionId, transport],
  )
  const remoteFiles = useRemoteFiles({ ...place, remoteHostId })
  /** A file that a message brings along or names, by its path or its address. */
  const fileOf = useCallback(
    (source: string, name?: string): FileSource => {
      // An address with the file scheme is first turned into a path, which may fail. Then there is
      // no relative path either, and the source is handed on as it came.
      const path = /^zqt-file:/.test(source) ? absoluteToolFilePath(source) : source
      const relPath = path ? toWorkdirRel(workdir, path) : null
      // Files within the working folder are asked for by relative path, all others by full path.
      // Only the second way takes the name along.
      return relPath ? remoteFiles.inFolder(relPath) : remoteFiles.anywhere(path ?? source, name)
    },
    [workdir, remoteFiles],
  )
  // The reply is spread over a default of failure, so one that does not mention success counts as
  // failed. A rejected call is passed on to the caller.
  const readFile = useCallback<TextFileReader>(
    async (path) => ({
      success: false,
      ...(await transport.fs.readTextFilePreview(path, { allowFileTransfer: true })),
    }),
    [transport],
  )
  return { paths, onLoadToolInput, onResolveRemoteMedia: media.resolve, fileOf, readFile }
}
