/*
 * Lists, describes, searches and reads files for phones. One channel carries the whole file
 * browser: it picks an operation from `browse` by its `op` and turns whatever that throws into an
 * answer with `ok: false`. The other channels take a single path, which goes through
 * `files.inside` before the disk is asked. The stat and preview calls also fold failures into
 * their answers, while a failed directory listing reaches the caller as an error.
 */
import { encodeBase64 } from 'tamber-shared/base64'
import { HOST } from 'tamber-shared/channels'
import { FILE_BROWSER_REMOTE_OP_CHANNEL } from 'tamber-shared/event-topics'
import type { TextFilePreview } from 'tamber-shared/records'
import { notThere } from '../machine.ts'
import { mimeTypeOf } from '../media-files.ts'
import { scriptedPacking } from '../packing.ts'
import { basename, dirname, relative } from '../paths.ts'
import { Refusal } from '../refusal.ts'
import { utf8Text } from '../utf8-text.ts'
import { type Fields, fields, text, wholeNumber } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

/**
 * 10 MiB, the limit of both `readFile` and the preview, which reports it as 10_485_760 / 1_048_576
 * = 10.
 */
const MAX_TEXT_BYTES = 10_485_760
/**
 * 512 KiB. Above it a preview carries no text, only the word that a transfer is needed.
 */
const INLINE_TEXT_BYTES = 524_288
const BYTES_PER_MB = 1_048_576

export const fileChannels: ChannelGroup = ({ files, options }) => {
  const { disk } = files
  const { thumbnail, packing = scriptedPacking } = options.machine
  // Throws when nothing is at the path. The time is rounded to whole milliseconds, so `readFile`,
  // `fileUrl` and `thumbnail` give the same number for an unchanged file.
  const stampOf = (path: string) => {
    const found = disk.lstat(path)
    if (!found) throw notThere(path)
    return { size: found.size, mtimeMs: Math.round(found.mtimeMs) }
  }
  // The working folder is resolved first, and the relative path is then resolved against the
  // result.
  const fileIn = async ({ workdir, relPath }: Fields) =>
    files.inside(text(relPath, 'relPath'), await files.inside(text(workdir, 'workdir')))

  /** What the file browser asks for. Failures are answers here, not refusals. */
  const browse: Record<string, (request: Fields, peerId: string) => Promise<unknown>> = {
    caps: async () => ({ ok: true, fileRead: true, gzip: true, completeDirectoryListing: true }),
    listDir: async ({ workdir, relPath }) => {
      const base = await files.inside(text(workdir, 'workdir'))
      // Without a relative path the working folder itself is listed.
      const entries = await files.list(typeof relPath === 'string' && relPath ? relPath : '.', base)
      // The first entry stands for all of them: with the base /w and the entry /w/src/a.ts the
      // folder is "src", and each `relPath` begins with "src/". In the base itself the prefix
      // stays empty. An empty listing has no entry that would use it.
      const folder = relative(base, dirname(entries[0]?.path ?? base))
      const start = folder && `${folder}/`
      return entries.flatMap(({ name, path, kind }) => {
        // One by one takes a third of the time that ten thousand at once do.
        const found = disk.lstat(path)
        // An entry that has gone since the listing is left out instead of failing the whole
        // answer.
        if (!found) return []
        const type = kind === 'dir' ? 'directory' : 'file'
        return { type, name, relPath: start + name, size: found.size, mtimeMs: Math.round(found.mtimeMs) }
      })
    },
    listAllFiles: async ({ workdir, cap }) => {
      const began = performance.now()
      const most = wholeNumber(cap ?? 2_000, 'cap', 1, 100_000)
      // One more than the cap is asked for, to learn whether there are more: with a cap of 2000, a
      // 2001st file sets `truncated` and is then cut off.
      const found = await files.files(text(workdir, 'workdir'), most + 1)
      const elapsedMs = Math.round(performance.now() - began)
      return { files: found.slice(0, most), truncated: found.length > most, elapsedMs }
    },
    searchCollect: async ({ workdir, query, caseSensitive, maxMatches }) => {
      const most = wholeNumber(maxMatches ?? 200, 'maxMatches', 1, 5_000)
      // The same extra one as in `listAllFiles`. `totalMatches` and `totalFiles` are counted
      // before the cut, so with 200 wanted and 201 found the answer holds 200 matches and reports
      // 201.
      const search = { caseSensitive: caseSensitive === true, maxMatches: most + 1 }
      const found = await files.search(text(workdir, 'workdir'), text(query, 'query'), search)
      const totalFiles = new Set(found.map(({ relPath }) => relPath)).size
      return { matches: found.slice(0, most), totalMatches: found.length, totalFiles, truncated: found.length > most }
    },
    readFile: async (request) => {
      const path = await fileIn(request)
      const { size, mtimeMs } = stampOf(path)
      // The size is checked before the read, so that a huge file is never loaded into memory.
      if (size > MAX_TEXT_BYTES)
        return { ok: false, code: 'OVERSIZE', stat: { size }, message: 'The file is too large' }
      const bytes = await disk.read(path)
      // A zero byte anywhere marks the file as binary. This has to look at the raw bytes, before
      // any packing.
      if (bytes.includes(0)) return { ok: false, code: 'BINARY_FILE', message: 'The file is no text' }
      // Packed content travels as base64 and only when the caller accepts it; `size` stays that of
      // the file on disk.
      const content =
        request.acceptGzip === true
          ? { content: encodeBase64(packing.gzip(bytes)), contentEncoding: 'gzip' }
          : { content: utf8Text(bytes) }
      return { ok: true, data: { relPath: request.relPath, size, ...content, truncated: false, mtimeMs } }
    },
    fileUrl: async (request) => {
      const path = await fileIn(request)
      // `v` changes with the file's modification time, so a changed file gets a new address.
      // Encoding keeps an & or # in the path from ending the parameter early.
      return { ok: true, url: `zqt-file://open?path=${encodeURIComponent(path)}&v=${stampOf(path).mtimeMs}` }
    },
    export: async (request, peerId) => {
      const path = await fileIn(request)
      const bytes = await disk.read(path)
      const mimeType = mimeTypeOf(path)
      // The bytes go to the object store for this peer, and the answer carries only their key.
      return {
        ok: true,
        ossKey: await options.objects.put(basename(path), bytes, mimeType, peerId),
        mimeType,
        size: bytes.length,
      }
    },
    thumbnail: async (request) => {
      const path = await fileIn(request)
      // A machine may come without a thumbnail maker, and then pictures get this answer too.
      if (!thumbnail || !mimeTypeOf(path).startsWith('image/'))
        return { ok: false, code: 'THUMB_UNSUPPORTED', message: 'The file is no picture' }
      // The stamp is spread last, so `size` is that of the original file, whatever the thumbnail
      // brings along.
      return { ok: true, ...(await thumbnail(path)), ...stampOf(path) }
    },
  }

  return [
    serve('fs:list-dir', async ([request]) => {
      const resolvedPath = await files.inside(text(fields(request).path, 'path'))
      // A parent that cannot be resolved becomes null, and the listing itself still succeeds.
      const parent = await files.inside(dirname(resolvedPath)).catch(() => null)
      return { resolvedPath, parent, entries: await files.list(resolvedPath), drives: [], drivesPending: false }
    }),
    serve('fs:stat-path', async ([request]) => {
      try {
        const entry = disk.stat(await files.inside(text(fields(request).path, 'path')))
        return entry ? { kind: entry.kind, size: entry.size } : { kind: 'missing' }
      } catch {
        // A refused path looks the same to the caller as one where nothing exists.
        return { kind: 'missing' }
      }
    }),
    serve(HOST.readTextFilePreview, async ([request]): Promise<TextFilePreview> => {
      try {
        const path = await files.inside(text(fields(request).path, 'path'))
        const { size } = stampOf(path)
        const limitMb = MAX_TEXT_BYTES / BYTES_PER_MB
        if (size > MAX_TEXT_BYTES) return { success: false, reason: 'oversize', size, limitMb }
        // A file of 600,000 bytes, for example, ends here: the call succeeds, but without `data`.
        if (size > INLINE_TEXT_BYTES) return { success: true, transferRequired: true, size, limitMb }
        return { success: true, data: utf8Text(await disk.read(path)), size, limitMb }
      } catch (error) {
        const reason = error instanceof Refusal ? 'forbidden' : 'not_found'
        return { success: false, reason, error: (error as Error).message, size: 0 }
      }
    }),
    serve(FILE_BROWSER_REMOTE_OP_CHANNEL, async ([argument], link) => {
      const request = fields(argument)
      const op = String(request.op)
      // `op` comes from outside; a plain lookup would also find inherited names such as
      // "toString".
      const run = Object.hasOwn(browse, op) ? browse[op] : undefined
      if (!run) return { ok: false, code: 'INVALID_REQUEST', message: `${op} is no operation on files` }
      try {
        // The `await` matters: without it a rejected operation would slip past this `catch`.
        return await run(request, link.peerId)
      } catch (error) {
        // An error's own code is passed on, and one without a code becomes `READ_FAILED`.
        const { code = 'READ_FAILED', message } = error as { code?: string; message: string }
        return { ok: false, code, message }
      }
    }),
    serve('worktree:removal-preview', () => ({ hasWorktree: false, dirty: false })),
  ]
}
