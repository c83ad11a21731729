import { readMediaSource } from './media-source'
import { imageMimeFromUrl } from './remote-file-names'
import { shareFileCopy } from './share-copy'

/** Hands a picture that can be seen here to another app, under its title. */
export async function sharePicture(url: string, title: string, mimeType?: string | null): Promise<void> {
  const [, inlineMime] = /^data:([^;,]+)/.exec(url) ?? []
  const bytes = await readMediaSource(url)
  await shareFileCopy(title, bytes, inlineMime ?? mimeType ?? imageMimeFromUrl(url) ?? 'image/jpeg')
}
