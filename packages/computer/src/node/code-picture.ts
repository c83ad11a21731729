import type { InputHandoffPicture } from 'tamber-shared/plugin-channel/input-handoff'

const SIDE = 296

/** A code as the computer's screen shows it. */
export async function drawCode(text: string): Promise<InputHandoffPicture> {
  // Loaded when somebody first needs one, like all that draws.
  const { default: codes } = await import('qrcode')
  const { default: sharp } = await import('sharp')
  const svg = await codes.toString(text, { type: 'svg', margin: 2, width: SIDE })
  const jpeg = await sharp(Buffer.from(svg)).resize(SIDE, SIDE).flatten({ background: 'white' }).jpeg().toBuffer()
  return { mime: 'image/jpeg', width: SIDE, height: SIDE, data: jpeg.toString('base64'), qr: { text, url: text } }
}
