const EDGE = 256

/** A picture as small as a phone's list of files needs it. */
export async function thumbnailOf(
  path: string,
): Promise<{ dataBase64: string; mimeType: string; width: number; height: number }> {
  // Loaded when somebody first looks: most runs never draw a picture.
  const { default: sharp } = await import('sharp')
  const { data, info } = await sharp(path)
    .rotate()
    .resize(EDGE, EDGE, { fit: 'inside', withoutEnlargement: true })
    .webp({ quality: 70 })
    .toBuffer({ resolveWithObject: true })
  return { dataBase64: data.toString('base64'), mimeType: 'image/webp', width: info.width, height: info.height }
}
