/*
 * Turns an SVG element into a PNG in base64: an enlarged copy is serialised, loaded as a picture,
 * painted on a canvas and read back.
 */
import type Svg from 'react-native-svg'
import { encodeBase64 } from 'tamber-shared/base64'

/** A picture can't use the fonts of the page. */
export const drawnFonts = { text: 'Arial, sans-serif', code: 'monospace' }

/** What draws in a browser is the element itself. */
export async function captureDrawing(surface: Svg): Promise<string> {
  const current = surface as unknown as SVGElement
  const dots = window.devicePixelRatio || 1
  const drawing = current.cloneNode(true) as SVGElement
  const canvas = document.createElement('canvas')
  // A width of 100 at 2 dots per point becomes 200 on canvas and copy alike, so lines stay sharp.
  // The element on the page keeps its size.
  for (const side of ['width', 'height'] as const) {
    canvas[side] = Math.round(Number(current.getAttribute(side)) * dots)
    drawing.setAttribute(side, String(canvas[side]))
  }
  const source = new Blob([new XMLSerializer().serializeToString(drawing)], { type: 'image/svg+xml' })
  const address = URL.createObjectURL(source)
  try {
    const picture = new Image()
    picture.src = address
    // Painting before the picture is decoded would leave the canvas empty.
    await picture.decode()
    canvas.getContext('2d')?.drawImage(picture, 0, 0, canvas.width, canvas.height)
  } finally {
    URL.revokeObjectURL(address)
  }
  const png = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
  // A canvas without area gives no blob, hence the empty string.
  return png ? encodeBase64(new Uint8Array(await png.arrayBuffer())) : ''
}

/** What has been loaded is drawn. */
export const isPictureDecoded = async (_uri: string): Promise<boolean> => true
