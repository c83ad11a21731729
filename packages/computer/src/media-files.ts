/*
 * Turns a file address from a message or the file browser into a path, size, type and content
 * version. The address names either a stored blob or a path in its query; both go through the work
 * folder's check before the disk is touched. Failures surface as a Refusal, and digests are
 * remembered between calls.
 */
import { extname, sep } from './paths.ts'
import { Refusal } from './refusal.ts'
import type { Blobs } from './sent-files/blobs.ts'
import type { WorkFolder } from './work-folder.ts'

const MIME_TYPES: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  svg: 'image/svg+xml',
  mp4: 'video/mp4',
  webm: 'video/webm',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  pdf: 'application/pdf',
  glb: 'model/gltf-binary',
  json: 'application/json',
  html: 'text/html',
  css: 'text/css',
  csv: 'text/csv',
  md: 'text/markdown',
  js: 'text/javascript',
  txt: 'text/plain',
}
/**
 * The extension loses its dot and its case: "A.PNG" becomes "png" and gives image/png. Unknown or
 * absent extensions count as plain bytes.
 */
export const mimeTypeOf = (path: string) =>
  MIME_TYPES[extname(path).slice(1).toLowerCase()] ?? 'application/octet-stream'

export interface MediaFile {
  path: string
  size: number
  mimeType: string
  /** Names the content. */
  version: string
}

/** Files of this computer that messages and the file browser name by address. */
export class MediaFiles {
  private readonly files: WorkFolder
  private readonly blobs: Blobs
  private readonly versions = new Map<string, { stamp: string; version: string }>()

  constructor(files: WorkFolder, blobs: Blobs) {
    this.files = files
    this.blobs = blobs
  }

  async find(url: string): Promise<MediaFile> {
    const query = /^zqt-file:\/\/open\?(.*)$/s.exec(url)?.[1]
    // URLSearchParams reads "+" as a space, so it is escaped first; otherwise "a+b.png" would be
    // looked up as "a b.png".
    const asked = new URLSearchParams(query?.replaceAll('+', '%2B'))
    const blob = this.blobs.nameIn(url)
    const wanted = blob ? this.blobs.pathOf(blob) : asked.get('path')
    if (!wanted) throw missing()
    // From here on the path returned by inside is used, not the one asked for. A Refusal becomes
    // "denied"; any other failure counts as a missing file.
    const path = await this.files.inside(wanted).catch((error) => {
      throw error instanceof Refusal ? denied() : missing()
    })
    const baseDir = asked.get('baseDir')
    // The separator keeps siblings out: base "/work/app" admits "/work/app/x.png" but not
    // "/work/app2/x.png".
    if (baseDir && !path.startsWith((await this.files.inside(baseDir)) + sep)) throw denied()
    const entry = this.files.disk.stat(path)
    if (entry?.kind !== 'file') throw missing()
    const { size, mtimeMs } = entry
    // Without the parameter there is no limit. A file of exactly maxBytes still passes.
    const maxBytes = Number(asked.get('maxBytes') ?? Number.POSITIVE_INFINITY)
    if (size > maxBytes) throw new Refusal('PAYLOAD_TOO_LARGE', `The file has ${size} bytes`)
    return { path, size, mimeType: mimeTypeOf(path), version: await this.versionOf(path, `${size} ${mtimeMs}`) }
  }

  /**
   * Hashing reads the whole file, so the digest is reused while size and modification time both
   * stay the same. One entry is kept per path, and a new stamp replaces it.
   */
  private async versionOf(path: string, stamp: string): Promise<string> {
    const known = this.versions.get(path)
    if (known?.stamp === stamp) return known.version
    const version = await this.files.disk.digest(path)
    this.versions.set(path, { stamp, version })
    return version
  }
}

const missing = () => new Refusal('MEDIA_SOURCE_MISSING', 'This file is not there')
const denied = () => new Refusal('DEVICE_LINK_MEDIA_ACCESS_DENIED', 'This file is not open to phones')
