const COMPOUND_EXTENSIONS = [
  '.env.example',
  '.env.local',
  '.env.development',
  '.env.production',
  '.csproj.user',
  '.fsproj.user',
  '.vbproj.user',
]

/** In lower case and with its dot; a name that only begins with a dot is its own extension. */
export function extractRemoteFileExt(name: string): string {
  const lower = name.toLowerCase()
  const compound = COMPOUND_EXTENSIONS.find((extension) => lower.endsWith(extension))
  if (compound) return compound
  const dot = lower.lastIndexOf('.')
  return dot < 0 ? '' : lower.slice(dot)
}

const IMAGE_MIME: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  svg: 'image/svg+xml',
  bmp: 'image/bmp',
}
export function imageMimeFromUrl(url: string): string | null {
  const extension = /\.([a-z0-9]+)$/i.exec(url.split(/[?#]/, 1)[0] as string)?.[1]
  return IMAGE_MIME[extension?.toLowerCase() ?? ''] ?? null
}

const EXTENSION_OF_MIME: Record<string, string> = {
  'image/jpeg': 'jpg',
  'image/png': 'png',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/svg+xml': 'svg',
  'image/bmp': 'bmp',
  'video/mp4': 'mp4',
  'video/quicktime': 'mov',
  'video/webm': 'webm',
  'video/x-matroska': 'mkv',
}
export const extOfMime = (mimeType: string): string => EXTENSION_OF_MIME[mimeType.toLowerCase()] ?? 'img'

const CONTROLS = /[\p{Cc}\u2028\u2029]/gu
/** With these, a program could carry what reads like the name of a picture. */
const DIRECTIONS = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g

/** A name as one line that reads in the order in which it is written. */
export const shownFileName = (name: string): string => name.replace(CONTROLS, '␣').replace(DIRECTIONS, '') || '␣'

const TYPES_BY_ENDING: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
  gif: 'image/gif',
  bmp: 'image/bmp',
  heic: 'image/heic',
  heif: 'image/heif',
  avif: 'image/avif',
  svg: 'image/svg+xml',
}
export function imageMimeForUriFallback(uri: string): string {
  const ending = /\.([a-z]+)$/.exec((uri.split(/[?#]/, 1)[0] as string).toLowerCase())?.[1]
  return TYPES_BY_ENDING[ending ?? ''] ?? 'application/octet-stream'
}
