import { encodeBase64 } from 'tamber-shared/base64'
import { basename } from '../paths.ts'
import { fields, text } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

/** Base64 of this much stays below what phones take inline. */
const INLINE_BYTES = 262_144

/** Small files come inline, others through object storage; phones may also fetch them past the relay. */
export const mediaChannels: ChannelGroup = ({ media, files, filePeer, options }) => [
  serve('device-link:media:fetch', async ([request], link) => {
    const { url, prepareOnly, metadataOnly } = fields(request)
    const { path, ...file } = await media.find(text(url, 'url'))
    const known = { ...file, ossKey: '' }
    if (file.size <= INLINE_BYTES && metadataOnly !== true)
      return { ...known, inlineBase64: encodeBase64(await files.disk.read(path)) }
    if (prepareOnly === true) return { ...known, transferRequired: file.size > INLINE_BYTES }
    if (metadataOnly === true) return known
    const bytes = await files.disk.read(path)
    return { ...known, ossKey: await options.objects.put(basename(path), bytes, file.mimeType, link.peerId) }
  }),
  serve('device-link:file-peer', ([request], link) => filePeer.handle(link, request)),
]
