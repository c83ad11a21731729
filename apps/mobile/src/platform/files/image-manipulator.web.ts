/*
 * Changes a picture in the browser: decodes it, draws the wanted part scaled onto a canvas and
 * stores the result as a new cache file.
 */
import { files } from './files'
import type { ManipulateImage } from './image-manipulator-types'

export const manipulateImage: ManipulateImage = async (path, { crop, resize, format, compress }) => {
  const source = await createImageBitmap(new Blob([await files.readBytes(path)]))
  try {
    const part = crop ?? { originX: 0, originY: 0, width: source.width, height: source.height }
    // The named side sets the scale for both: a 400 by 200 part resized to width 100 gets 0.25 and
    // becomes 100 by 50.
    const scale = !resize ? 1 : 'width' in resize ? resize.width / part.width : resize.height / part.height
    // A thin picture could round to 0: 1000 by 1 at scale 0.1 gets height 1.
    const width = Math.max(1, Math.round(part.width * scale))
    const height = Math.max(1, Math.round(part.height * scale))
    const canvas = new OffscreenCanvas(width, height)
    const context = canvas.getContext('2d')
    if (!context) throw new Error('canvas unavailable')
    context.drawImage(source, part.originX, part.originY, part.width, part.height, 0, 0, width, height)
    const result = await canvas.convertToBlob({ type: `image/${format}`, quality: compress })
    const uri = `${files.cacheDirectory}image-${crypto.randomUUID()}.${format === 'png' ? 'png' : 'jpg'}`
    await files.writeBytes(uri, new Uint8Array(await result.arrayBuffer()))
    return { uri, width, height }
  } finally {
    source.close()
  }
}
