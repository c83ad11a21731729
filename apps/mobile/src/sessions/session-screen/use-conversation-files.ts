import { useCallback, useMemo } from 'react'
import { encodeBase64 } from 'tamber-shared/base64'
import { useAuth } from '@/auth/auth-context'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { createRemoteMediaBytes } from '@/files/remote-media-bytes'
import { shareFileCopy } from '@/files/share-copy'
import type { MessageRowActions } from '../conversation-view/row-actions'
import { buildFilePayload, buildTextPayload, type MessagePayload } from '../presentation/message-payload'
import { fetchMobileToolInputDetail } from '../presentation/tool-input-projection'
import type { ChatFilePaths } from '../rich-text/chat-file-path-context'
import { pathDisplayName } from '../rich-text/chat-path-links'
import { toWorkdirRel } from '../rich-text/workdir-paths'

/** The path that an address of a file names, or the path itself. */
const pathOf = (source: string): string =>
  /^zqt-file:/.test(source) ? (new URL(source).searchParams.get('path') ?? '') : source

/** What a conversation can show of the computer that it runs on: its files, pictures and long inputs. */
export function useConversationFiles(
  place: { deviceId: string; sessionId: string; workdir: string },
  open: (payload: MessagePayload) => void,
  onLongPressPath: ChatFilePaths['onLongPressPath'],
) {
  const { deviceId, sessionId, workdir } = place
  const transport = useMobileTamberTransport(deviceId)
  const { apiFetch } = useAuth()
  const bytesOf = useMemo(() => createRemoteMediaBytes(apiFetch), [apiFetch])
  const paths = useMemo<ChatFilePaths | null>(
    () =>
      workdir
        ? {
            ...{ deviceId, sessionId, workdir, onLongPressPath },
            statPath: async (path) => {
              const { kind } = await transport.fs.statPath(path)
              return { kind: String(kind) }
            },
            async onOpenPath({ kind, absPath }) {
              const name = pathDisplayName(absPath)
              if (kind === 'file') return open(buildFilePayload(name, absPath))
              const folder = await transport.fs.listDir(absPath).catch(() => null)
              const entries = Array.isArray(folder?.entries) ? folder.entries : []
              open(buildTextPayload(name, entries.map(({ name: entry }: { name: string }) => entry).join('\n')))
            },
          }
        : null,
    [deviceId, sessionId, workdir, transport, open, onLongPressPath],
  )
  const reads = useMemo(
    () => ({
      onLoadToolInput: (projection) =>
        fetchMobileToolInputDetail(projection, (messageId, range) =>
          transport.aroundMessagesByClientId(sessionId, messageId, range),
        ),
      async onResolveRemoteMedia({ url }, { signal } = {}) {
        const relPath = /^zqt-file:/.test(url) ? toWorkdirRel(workdir, pathOf(url)) : null
        if (!relPath) throw new Error('The computer does not hand out this file')
        const result = await transport.fileBrowser.readBytes(workdir, relPath, signal)
        const { mimeType = 'application/octet-stream' } = result
        return { url: `data:${mimeType};base64,${encodeBase64(await bytesOf(result))}` }
      },
    }),
    [sessionId, workdir, transport, bytesOf],
  ) satisfies Pick<MessageRowActions, 'onLoadToolInput' | 'onResolveRemoteMedia'>
  const share = useCallback(
    async (source: string, title: string) => {
      const path = pathOf(source)
      const relPath = toWorkdirRel(workdir, path)
      if (!relPath) throw new Error('The computer does not hand out this file')
      const result = await transport.fileBrowser.readBytes(workdir, relPath)
      await shareFileCopy(title, await bytesOf(result), result.mimeType)
    },
    [workdir, transport, bytesOf],
  )
  return { paths, ...reads, share, readText: transport.fs.readTextFilePreview }
}
