/*
 * Turns a request path into a streamed `Reply` for a file below one folder, or null when there is
 * nothing to send. The path is decoded before it is checked against the folder, so encoded dots
 * count as dots. Only then is the disk asked.
 */
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { extname, join, resolve, sep } from 'node:path'
import { Reply } from './reply.ts'

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.webmanifest': 'application/manifest+json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.ttf': 'font/ttf',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
  '.txt': 'text/plain; charset=utf-8',
}

/** Serves the built web app: files as they are, every other path its index.html, since the app routes by itself. */
export function createWebFiles(folder: string): (path: string) => Promise<Reply | null> {
  const root = resolve(folder)
  const send = async (file: string, headers: Record<string, string> = {}) => {
    // A folder counts as not found, which is how `/` gets to index.html.
    const info = await stat(file).catch(() => null)
    if (!info?.isFile()) return null
    const type = TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream'
    return new Reply(200, createReadStream(file), {
      'content-type': type,
      'content-length': `${info.size}`,
      ...headers,
    })
  }
  return async (path) => {
    let name: string
    try {
      name = decodeURIComponent(path)
    } catch {
      return null
    }
    const file = resolve(join(root, name))
    // With the root `/web`, `/../web-old/a` resolves to `/web-old/a`; without the separator it
    // would pass as inside.
    if (name.includes('\0') || (file !== root && !file.startsWith(root + sep))) return null
    // Names with a content hash never change; everything else is asked for again after each build.
    const hashed = /[-./][0-9a-f]{12,}\.\w+$/.test(name)
    const found = await send(file, { 'cache-control': hashed ? 'max-age=31536000, immutable' : 'no-cache' })
    // A missing `/app.js` stays missing, since HTML in its place would fail as a script;
    // `/tasks/7` goes on to index.html.
    if (found || (extname(name) && extname(name) !== '.html')) return found
    return send(join(root, 'index.html'), { 'cache-control': 'no-cache' })
  }
}
