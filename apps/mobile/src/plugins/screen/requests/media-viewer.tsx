/*
 * Reads the media named by a plugin's intent in pieces and gives the preview a source that
 * resolves to its uri and mime type. The read and its abort controller share one ref, so repeated
 * resolves use the same file, and unmounting aborts the read and closes that file.
 */
import { useEffect, useMemo, useRef } from 'react'
import { RemoteAttachmentPreview } from '@/files/preview/remote-attachment-preview'
import { createResolvedSource } from '@/files/transfers/resolved-source'
import { readText } from '@/lib/read-record'
import type { CardIntentProps } from '../../cards/card-intents'
import { type PluginMediaFile, readPluginMediaFile } from './media-file'

/** A picture, film or sound that a plugin wants to be seen. */
export function PluginMediaViewer({ intent, onClose, read }: CardIntentProps) {
  const visit = useRef({ request: new AbortController(), file: null as Promise<PluginMediaFile> | null })
  useEffect(() => {
    const { current } = visit
    // React's strict mode runs an effect's cleanup and then the effect again on the same
    // component. The ref outlives that, so an aborted controller must be replaced or the next read
    // would start out aborted.
    if (current.request.signal.aborted) Object.assign(current, { request: new AbortController(), file: null })
    return () => {
      current.request.abort()
      current.file?.then((file) => file.close()).catch(() => undefined)
    }
  }, [])
  const kind = readText(intent.mediaKind) ?? ''
  const source = useMemo(
    () =>
      createResolvedSource(intent.wispName || String(intent.path).split('/').at(-1) || '', async () => {
        const { current } = visit
        const readPiece = (_: string, offset: number) => read('media:fetch', { intentId: intent.id, offset })
        current.file ??= readPluginMediaFile(intent.path, kind, readPiece, current.request.signal)
        // Another try reads it anew.
        current.file.catch(() => {
          current.file = null
        })
        const { uri, mime } = await current.file
        return { url: uri, mimeType: mime }
      }),
    [intent, kind, read],
  )
  return <RemoteAttachmentPreview file={source} mimeType={`${kind}/*`} onClose={onClose} />
}
