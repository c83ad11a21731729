/*
 * Holds what is needed to draw annotation strokes into a picture: the plan for preparing the
 * source, the page that draws, and the messages between the two sides. A source that is too large
 * or in a format to be converted is planned first and its result checked. The page then receives a
 * request, draws on a canvas and posts an answer that the parser turns into a typed message.
 * Separate helpers name the result and tell a picture's type from its first bytes.
 */
import type { AnnotationStroke } from '@/files/lightbox/annotation-strokes'
import { asRecord, parseJson, readNumber, readText } from '@/lib/read-record'
import {
  imageSide,
  longEdgeResize,
  MOBILE_IMAGE_UPLOAD_MAX_LONG_EDGE,
} from '../../outbox/attachments/image-preprocessing'
import { ANNOTATION_CANVAS_SCRIPT } from './annotation-canvas'

export const ANNOTATION_MAX_BURN_DIMENSION = 4096
export const ANDROID_TRANSCODE_JPEG_QUALITY = 0.92
/**
 * Relative, so 0.02 allows the aspect ratio to be off by two percent, room for rounded sides.
 */
const ASPECT_TOLERANCE = 0.02

interface Size {
  width: number
  height: number
}
export interface AnnotationBurnInRequest {
  id: string
  base64: string
  mimeType: string
  strokes: readonly AnnotationStroke[]
  /** The canvas that the image would have had, were it not shrunk first. */
  strokeSpace?: Size
}
export type AnnotationBurnInMessage =
  | { ready: true }
  | ({ id: string; ok: true; base64: string; mimeType: string } & Size)
  | { id: string; ok: false; error: string }

/**
 * Shrinks but never enlarges: 8192 by 4096 becomes 4096 by 2048. A side stays at least 1, so 10000
 * by 1 gives 4096 by 1. The script in the page repeats this sum, and the two must agree for
 * strokes to land in place.
 */
export function annotationBurnCanvasSize(width: number, height: number): Size {
  const cap = Math.min(1, ANNOTATION_MAX_BURN_DIMENSION / Math.max(width, height))
  const side = (length: number) => Math.max(1, Math.round(length * cap))
  return { width: side(width), height: side(height) }
}

/** A page of its own draws the marks into the picture: React Native has no canvas. */
export function buildAnnotationBurnInHtml(): string {
  // Ready is posted last, once the request function and message handler exist, because the queue
  // injects a job on hearing it. Strokes made for another canvas size are scaled: a space 4096
  // wide on a canvas 2048 wide draws at 0.5. JPEG stays JPEG and everything else leaves as PNG.
  // Failures in loading or drawing are posted with the request's id, so the job need not wait for
  // its timeout.
  return `<!doctype html><html><head><meta charset="utf-8"><meta name="viewport" content="width=device-width"></head><body>
<script>${ANNOTATION_CANVAS_SCRIPT}</script>
<script>
function post(message) { window.hostPage.post(JSON.stringify(message)) }
window.__zqtBurnIn = function (request) {
  function fail(error) { post({ id: request.id, ok: false, error: error }) }
  var image = new Image()
  image.onerror = function () { fail('image decode failed') }
  image.onload = function () {
    try {
      var width = image.naturalWidth || image.width
      var height = image.naturalHeight || image.height
      if (!width || !height) return fail('image has no dimensions')
      var cap = Math.min(1, ${ANNOTATION_MAX_BURN_DIMENSION} / Math.max(width, height))
      var canvas = document.createElement('canvas')
      canvas.width = Math.max(1, Math.round(width * cap))
      canvas.height = Math.max(1, Math.round(height * cap))
      var ctx = canvas.getContext('2d')
      if (!ctx) return fail('canvas unavailable')
      ctx.drawImage(image, 0, 0, canvas.width, canvas.height)
      var space = request.strokeSpace
      if (space && space.width > 0 && space.height > 0 && (space.width !== canvas.width || space.height !== canvas.height)) {
        ctx.save()
        ctx.scale(canvas.width / space.width, canvas.height / space.height)
        zephynDrawAnnotationStrokes(ctx, request.strokes, space.width, space.height)
        ctx.restore()
      } else zephynDrawAnnotationStrokes(ctx, request.strokes, canvas.width, canvas.height)
      var type = request.mimeType === 'image/jpeg' ? 'image/jpeg' : 'image/png'
      var url = canvas.toDataURL(type, 0.92)
      var comma = url.indexOf(',')
      if (comma < 0) return fail('encode failed')
      post({ id: request.id, ok: true, base64: url.slice(comma + 1), mimeType: type, width: canvas.width, height: canvas.height })
    } catch (error) {
      fail(String((error && error.message) || error))
    }
  }
  image.src = 'data:' + request.mimeType + ';base64,' + request.base64
}
window.hostPage.onmessage = function (text) { window.__zqtBurnIn(JSON.parse(text)) }
post({ ready: true })
</script></body></html>`
}

/**
 * JSON makes the request a literal in the script, with its strings quoted and escaped; the closing
 * true leaves a plain value as the script's result.
 */
export const buildAnnotationBurnInInvocation = (request: AnnotationBurnInRequest): string =>
  `window.__zqtBurnIn(${JSON.stringify(request)}); true;`

/**
 * Ready is looked at first because it carries no id. An answer without its id, or a success
 * without data or type, gives null, and the queue then goes on waiting. Missing sides become 0 and
 * a missing error text 'unknown'.
 */
export function parseAnnotationBurnInMessage(text: string): AnnotationBurnInMessage | null {
  const message = asRecord(parseJson(text))
  if (message?.ready === true) return { ready: true }
  const id = readText(message?.id)
  if (!message || id === null) return null
  if (message.ok === false) return { id, ok: false, error: readText(message.error) ?? 'unknown' }
  const base64 = readText(message.base64)
  const mimeType = readText(message.mimeType)
  if (message.ok !== true || base64 === null || mimeType === null) return null
  const { width, height } = message
  return { id, ok: true, base64, mimeType, width: readNumber(width) ?? 0, height: readNumber(height) ?? 0 }
}

export const annotationBurnedFileName = (mimeType: string, id: string): string =>
  `annotated-${id}${mimeType === 'image/jpeg' ? '.jpg' : '.png'}`

/**
 * Length and position count bytes, while the last member is hex with two digits per byte.
 */
const SIGNATURES: readonly [type: string, length: number, at: number, bytes: string][] = [
  ['image/png', 8, 0, '89504e47'],
  ['image/jpeg', 3, 0, 'ffd8ff'],
  ['image/gif', 6, 0, '47494638'],
  ['image/webp', 12, 8, '57454250'],
]
const ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/'

/**
 * Sixteen base64 signs hold 12 bytes, or 24 hex digits, the most that a signature needs. Each
 * group of four signs becomes six digits: 'AQID' has the values 0, 16, 8 and 3 and gives '010203'.
 * A last group of three is filled up with 'A', which is zero; a shorter one is left out.
 */
function firstBytes(base64: string): string {
  const signs = base64.slice(0, 16).replace(/[^A-Za-z0-9+/]/g, '')
  let hex = ''
  for (let at = 0; at + 2 < signs.length; at += 4) {
    const group = [0, 1, 2, 3].reduce((bits, of) => bits * 64 + Math.max(0, ALPHABET.indexOf(signs[at + of] ?? 'A')), 0)
    hex += group.toString(16).padStart(6, '0')
  }
  return hex.slice(0, 24)
}

/** What a picture is, whatever its name says. */
export function sniffImageMimeFromBase64(base64: string): string | null {
  const hex = firstBytes(base64)
  const found = SIGNATURES.find(([type, length, at, bytes]) => {
    if (hex.length < length * 2 || !hex.startsWith(bytes, at * 2)) return false
    // WebP is matched at byte 8, so its start has to be compared as well.
    return type !== 'image/webp' || hex.startsWith('52494646')
  })
  return found?.[0] ?? null
}

const DIRECT_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']
export const isDirectSendableImageMime = (mimeType: string): boolean => DIRECT_TYPES.includes(mimeType.toLowerCase())

const TRANSCODED = ['image/heic', 'image/heif', 'image/heic-sequence', 'image/heif-sequence', 'image/avif']

/**
 * Without a resize the plan is a mere change of format, and strokeSpace is null too.
 */
export interface AnnotationBurnSourcePlan {
  resize: ReturnType<typeof longEdgeResize>
  format: 'jpeg' | 'png'
  compress: number
  strokeSpace: Size | null
}

/** How the picture has to be changed before the page can draw on it; null when it can as it is. */
export function planAnnotationBurnSource(source: {
  mimeType: string
  naturalWidth: number
  naturalHeight: number
  platformOS: string
}): AnnotationBurnSourcePlan | null {
  const type = source.mimeType.trim().toLowerCase()
  // Types outside this list, GIF among them, get no plan.
  if (!['image/jpeg', 'image/png', 'image/webp', ...TRANSCODED].includes(type)) return null
  const width = imageSide(source.naturalWidth)
  const height = imageSide(source.naturalHeight)
  // The change of format applies on Android alone; elsewhere these types get a plan only when they
  // must shrink.
  const isTranscoded = source.platformOS === 'android' && TRANSCODED.includes(type)
  const resize = width > 0 && height > 0 ? longEdgeResize(width, height) : null
  if (!isTranscoded && !resize) return null
  const becomesJpeg = isTranscoded && type !== 'image/avif'
  // A small HEIC on Android gives JPEG at 0.92 without a resize, an AVIF there gives PNG, and a
  // WebP that shrinks gives PNG at 1. The stroke space is taken from the natural size, so the page
  // can fit the strokes to the smaller picture.
  return {
    resize,
    format: type === 'image/jpeg' || becomesJpeg ? 'jpeg' : 'png',
    compress: becomesJpeg ? ANDROID_TRANSCODE_JPEG_QUALITY : 1,
    strokeSpace: resize && annotationBurnCanvasSize(width, height),
  }
}

export function isAnnotationBurnSourceResultUsable(
  { resize }: Pick<AnnotationBurnSourcePlan, 'resize'>,
  result: Size,
  natural: Size,
): boolean {
  if (!(result.width > 0 && result.height > 0)) return false
  // Without a resize there is no target to compare with, so any size above zero will do.
  if (!resize) return true
  const width = imageSide(natural.width)
  const height = imageSide(natural.height)
  if (Math.max(result.width, result.height) > MOBILE_IMAGE_UPLOAD_MAX_LONG_EDGE || !width || !height) return false
  const aspect = width / height
  // For a natural 4000 by 3000, a result of 1000 by 760 is about 1.3 percent off and passes, while
  // 1000 by 720 is about 4.2 percent off and fails. A picture turned on its side, 750 by 1000,
  // fails too.
  return Math.abs(result.width / result.height - aspect) / aspect <= ASPECT_TOLERANCE
}
