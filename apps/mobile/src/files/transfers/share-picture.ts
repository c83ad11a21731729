import { extOfMime, imageMimeFromUrl } from '@/labels/remote-file-names'
import { shareFileCopy } from './share-copy'

/** Hands a picture that can be seen here to another app, under its title. */
export async function sharePicture(url: string, title: string, mimeType?: string | null): Promise<void> {
  const [, inlineMime] = /^data:([^;,]+)/.exec(url) ?? []
  const type = inlineMime ?? mimeType ?? imageMimeFromUrl(url) ?? 'image/jpeg'
  // Other apps go by the name, and a title is often a sentence.
  const name = imageMimeFromUrl(title) ? title : `${title}.${extOfMime(type)}`
  await shareFileCopy(name, url, type)
}
