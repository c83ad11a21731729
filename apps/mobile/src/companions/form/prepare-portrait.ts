import { encodeBase64 } from 'tamber-shared/base64'
import { files } from '@/platform/files/files'
import { manipulateImage } from '@/platform/files/image-manipulator'

const SIDE = 256
const QUALITIES = [0.85, 0.65, 0.4]
/** The computer takes no longer one. */
const MAX_PORTRAIT_CHARS = 55_000

/** A picture of the phone as a companion carries it: square and small, as the Base64 of a JPEG. */
export async function preparePortrait(uri: string): Promise<string> {
  // Browsers tell the size of a picture only once it was drawn.
  const small = await manipulateImage(uri, { resize: { width: 2 * SIDE }, format: 'jpeg', compress: 1 })
  try {
    for (const compress of QUALITIES) {
      const portrait = await encodeSquare(small, compress)
      if (portrait && portrait.length <= MAX_PORTRAIT_CHARS) return portrait
    }
  } finally {
    forget(small.uri)
  }
  throw new Error('The picture stays too large')
}

async function encodeSquare({ uri, width, height }: { uri: string; width: number; height: number }, compress: number) {
  const side = Math.min(width, height)
  const crop = {
    ...{ originX: Math.floor((width - side) / 2), originY: Math.floor((height - side) / 2) },
    ...{ width: side, height: side },
  }
  const picture = await manipulateImage(uri, { crop, resize: { width: SIDE }, format: 'jpeg', compress })
  return files
    .readBytes(picture.uri)
    .then(encodeBase64)
    .finally(() => forget(picture.uri))
}

const forget = (uri: string) => void files.remove(uri).catch(() => undefined)
