/*
 * Turns a file address into the file's type, size and hash, along with its content when that is
 * wanted. Each request first passes locate, which settles whether the path may be read, exists and
 * is within the size asked for; only then are the bytes read. Small files travel inside the
 * answer, larger ones go to object storage under a key.
 */
import { createHash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import { basename, extname, sep } from 'node:path'
import { Refusal } from '../refusal.ts'
import { fields, text } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

/** Base64 of this much stays below what phones take inline. */
const INLINE_BYTES = 262_144
const MIME_TYPES: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  svg: 'image/svg+xml',
  mp4: 'video/mp4',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  pdf: 'application/pdf',
  json: 'application/json',
  html: 'text/html',
  css: 'text/css',
  csv: 'text/csv',
  md: 'text/markdown',
  js: 'text/javascript',
  txt: 'text/plain',
}
/**
 * The case of the extension does not matter: "a.PNG" gives image/png. Unknown or absent extensions
 * count as plain bytes.
 */
export const mimeTypeOf = (path: string) =>
  MIME_TYPES[extname(path).slice(1).toLowerCase()] ?? 'application/octet-stream'

/** Files that messages and the file browser name by address. Small ones come inline, others through object storage. */
export const mediaChannels: ChannelGroup = ({ files, options }) => {
  const locate = async (url: string) => {
    const query = /^zqt-file:\/\/open\?(.*)$/s.exec(url)?.[1]
    // URLSearchParams reads a plus as a space, so "a+b.txt" would be looked up as "a b.txt"
    // without this.
    const asked = new URLSearchParams(query?.replaceAll('+', '%2B'))
    const path = asked.get('path')
    if (!path) throw missing()
    // A refusal means the path leads outside; any other error is reported as a missing file.
    const real = await files.inside(path).catch((error) => {
      throw error instanceof Refusal ? denied() : missing()
    })
    const baseDir = asked.get('baseDir')
    // The separator keeps a neighbour out: with base /work/a, the file /work/ab/x does not pass.
    if (baseDir && !real.startsWith((await files.inside(baseDir)) + sep)) throw denied()
    const entry = await stat(real).catch(() => null)
    if (!entry?.isFile()) throw missing()
    const maxBytes = Number(asked.get('maxBytes') ?? Number.POSITIVE_INFINITY)
    if (entry.size > maxBytes) throw new Refusal('PAYLOAD_TOO_LARGE', `The file has ${entry.size} bytes`)
    return real
  }
  return [
    serve('device-link:media:fetch', async ([request]) => {
      const { url, prepareOnly, metadataOnly } = fields(request)
      const path = await locate(text(url, 'url'))
      const bytes = await readFile(path)
      const mimeType = mimeTypeOf(path)
      const version = createHash('sha256').update(bytes).digest('hex')
      const known = { mimeType, size: bytes.length, version, ossKey: '' }
      // The order decides: metadataOnly wins over all else, a small file comes inline even with
      // prepareOnly, and a large one is uploaded only without it.
      if (metadataOnly === true) return known
      if (bytes.length <= INLINE_BYTES) return { ...known, inlineBase64: bytes.toString('base64') }
      if (prepareOnly === true) return { ...known, transferRequired: true }
      return { ...known, ossKey: await options.objects.put(basename(path), bytes, mimeType) }
    }),
  ]
}

const missing = () => new Refusal('MEDIA_SOURCE_MISSING', 'This file is not there')
const denied = () => new Refusal('DEVICE_LINK_MEDIA_ACCESS_DENIED', 'This file is not open to phones')
