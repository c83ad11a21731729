import { useCallback, useEffect, useMemo } from 'react'
import { absoluteToolFilePath } from 'tamber-shared/tool-calls/tool-result-files'
import { useAuth } from '@/auth/auth-context'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { accountMediaCache } from '@/files/account-media-cache'
import { createMediaObjects } from '@/files/media-objects'
import { remoteFileMediaUrl } from '@/files/media-urls'
import { createRemoteMediaBytes } from '@/files/remote-media-bytes'
import { shareFileCopy } from '@/files/share-copy'
import { i18n } from '@/i18n/i18n'
import { asRecord, readFitting, readName, readText, type UnknownRecord } from '@/lib/read-record'
import { showAlert } from '@/platform/device/alerts'
import type { TextFileReader } from '../conversation-view/payload/use-remote-text-file-preview'
import type { MessageRowActions } from '../conversation-view/row-actions'
import { resolveSentAttachmentThumb } from '../outbox/attachments/sent-attachment-thumbs'
import {
  buildFilePayload,
  buildFolderPayload,
  type FolderEntry,
  type MessagePayload,
} from '../presentation/messages/message-payload'
import { fetchMobileToolInputDetail } from '../presentation/tools/tool-input-projection'
import type { ChatFilePaths } from '../rich-text/links/chat-file-path-context'
import { pathDisplayName } from '../rich-text/links/chat-path-links'
import { toWorkdirRel } from '../rich-text/links/workdir-paths'
import { useRemoteSessionDetail } from '../store/use-session-store'
import { createSessionMedia } from './files/session-media'

/** The path that an address of a file names, or the path itself. */
const pathOf = (source: string): string => (/^zqt-file:/.test(source) ? (absoluteToolFilePath(source) ?? '') : source)

const readFolderEntries = ({ entries }: UnknownRecord): FolderEntry[] =>
  readFitting(entries, (value) => {
    const entry = asRecord(value)
    const name = readName(entry?.name)
    return name ? { name, isFolder: entry?.kind === 'dir' } : null
  })

/** What a conversation can show of the computer that it runs on: its files, pictures and long inputs. */
export function useConversationFiles(
  place: { deviceId: string; sessionId: string; workdir: string },
  open: (payload: MessagePayload) => void,
  onLongPressPath: ChatFilePaths['onLongPressPath'],
) {
  const { deviceId, sessionId, workdir } = place
  const transport = useMobileTamberTransport(deviceId)
  const { apiFetch } = useAuth()
  const remoteHostId = readText(useRemoteSessionDetail(deviceId, sessionId)?.remoteHostId)?.trim() || undefined
  const objects = useMemo(() => createMediaObjects(apiFetch), [apiFetch])
  const bytesOf = useMemo(() => createRemoteMediaBytes(objects), [objects])
  const media = useMemo(
    () =>
      createSessionMedia({
        deviceId,
        objects,
        fetchRemoteMedia: transport.fetchRemoteMedia,
        findLocalImage: resolveSentAttachmentThumb,
        openCache: () => accountMediaCache(getMobileAuthOwner().accountKey),
      }),
    [deviceId, objects, transport],
  )
  useEffect(() => media.release, [media])
  const paths = useMemo<ChatFilePaths | null>(
    () =>
      workdir
        ? {
            ...{ deviceId, sessionId, workdir, remoteHostId, onLongPressPath },
            statPath: async (path) => {
              const { kind } = await transport.fs.statPath(path)
              return { kind: String(kind) }
            },
            async onOpenPath({ kind, absPath }) {
              const name = pathDisplayName(absPath)
              if (kind === 'file') return open(buildFilePayload(name, absPath))
              try {
                open(buildFolderPayload(name, readFolderEntries(await transport.fs.listDir(absPath))))
              } catch {
                showAlert({ title: i18n.t('session.menu.foldersFailed') })
              }
            },
          }
        : null,
    [deviceId, sessionId, workdir, remoteHostId, transport, open, onLongPressPath],
  )
  const onLoadToolInput = useCallback<NonNullable<MessageRowActions['onLoadToolInput']>>(
    (projection) =>
      fetchMobileToolInputDetail(projection, (messageId, range) =>
        transport.aroundMessagesByClientId(sessionId, messageId, range),
      ),
    [sessionId, transport],
  )
  const share = useCallback(
    async (source: string, title: string) => {
      const path = pathOf(source)
      const relPath = toWorkdirRel(workdir, path)
      const result = relPath
        ? await transport.fileBrowser.readBytes(workdir, relPath)
        : await transport.fetchRemoteMedia(
            remoteFileMediaUrl(path, remoteHostId ? { sessionId, remoteHostId, workdir } : undefined),
            { stream: false },
          )
      await shareFileCopy(title, await bytesOf(result), result.mimeType)
    },
    [sessionId, workdir, remoteHostId, transport, bytesOf],
  )
  const readFile = useCallback<TextFileReader>(
    async (path) => ({
      success: false,
      ...(await transport.fs.readTextFilePreview(pathOf(path), { allowFileTransfer: true })),
    }),
    [transport],
  )
  return { paths, onLoadToolInput, onResolveRemoteMedia: media.resolve, share, readFile }
}
