import { Image } from 'react-native'
import type Svg from 'react-native-svg'

/** The families of drawn text, which take no list of others to fall back on. */
export const drawnFonts = { text: 'Arial', code: 'monospace' }

/** The drawing as PNG in base64, as large as it stands. */
export const captureDrawing = (surface: Svg): Promise<string> => new Promise((resolve) => surface.toDataURL(resolve))

/** A drawing shows only those pictures that lie in memory. */
export async function isPictureDecoded(uri: string): Promise<boolean> {
  if (!Image.queryCache) return true
  const places: Record<string, string | undefined> = await Image.queryCache([uri]).catch(() => ({}))
  return places[uri]?.includes('memory') === true
}
