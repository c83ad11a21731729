import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import { fields, text } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

/** Base64 of this much stays below what phones take inline. */
const INLINE_BYTES = 262_144

/** Small files come inline, others through object storage; phones may also fetch them past the relay. */
export const mediaChannels: ChannelGroup = ({ media, filePeer, options }) => [
  serve('device-link:media:fetch', async ([request]) => {
    const { url, prepareOnly, metadataOnly } = fields(request)
    const { path, ...file } = await media.find(text(url, 'url'))
    const known = { ...file, ossKey: '' }
    if (file.size <= INLINE_BYTES && metadataOnly !== true)
      return { ...known, inlineBase64: (await readFile(path)).toString('base64') }
    if (prepareOnly === true) return { ...known, transferRequired: file.size > INLINE_BYTES }
    if (metadataOnly === true) return known
    return { ...known, ossKey: await options.objects.put(basename(path), await readFile(path), file.mimeType) }
  }),
  serve('device-link:file-peer', ([request], link) => filePeer.handle(link, request)),
]
