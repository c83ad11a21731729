/*
 * Keeps the debug lines on disk in a small rotating set of files whose names carry creation time
 * and a number. Each exported function runs as a task on one serial queue, so sizes and listings
 * read in a task are not changed by another. prune runs inside those tasks and leaves the files
 * that appending and copying go on with.
 */
import { createSerialQueue } from '@/lib/serial-queue'
import { files } from '@/platform/files/files'

export const DEBUG_FILE_BYTES = 1024 * 1024
export const DEBUG_FILE_COUNT = 8
export const DIAGNOSTICS_KEPT_MS = 7 * 24 * 60 * 60_000

const NAME = /^mobile-debug-(\d{13})-(\d+)\.ndjson$/
const folder = `${files.documentDirectory}zephyn-debug/`
/**
 * Without the queue two appends could both find room in the same file and together exceed its
 * limit.
 */
const inOrder = createSerialQueue()
const bytesOf = (text: string) => new TextEncoder().encode(text).length
let sequence = 0

interface DebugFile {
  path: string
  at: number
  number: number
}

/** Deletes what is too old, too large or too much; gives the others, oldest first. */
async function prune(now: number): Promise<DebugFile[]> {
  // Names that don't match are neither deleted nor counted. Sorting by number settles files
  // created in the same millisecond.
  const found = (await files.list(folder))
    .map((name) => ({ path: folder + name, parts: NAME.exec(name) }))
    .flatMap(({ path, parts }) => (parts ? [{ path, at: Number(parts[1]), number: Number(parts[2]) }] : []))
    .sort((a, b) => a.at - b.at || a.number - b.number)
  const kept: DebugFile[] = []
  for (const [place, file] of found.entries()) {
    // With 10 files found, places 0 and 1 are too much, the two oldest.
    const isTooMuch = place < found.length - DEBUG_FILE_COUNT
    const size = (await files.info(file.path))?.size ?? 0
    if (isTooMuch || file.at < now - DIAGNOSTICS_KEPT_MS || file.at > now || size > DEBUG_FILE_BYTES)
      await files.remove(file.path)
    else kept.push(file)
  }
  return kept
}

export const pruneMobileDebugFiles = (): Promise<void> => inOrder(async () => void (await prune(Date.now())))

/** Appends whole lines. The newest file takes them while they fit. */
export const appendMobileDebugFile = (text: string): Promise<void> =>
  inOrder(async () => {
    const now = Date.now()
    const kept = await prune(now)
    if (!text) return
    const size = bytesOf(text)
    if (size > DEBUG_FILE_BYTES) throw new Error('debug batch too large')
    const last = kept.at(-1)
    const lastSize = last ? ((await files.info(last.path))?.size ?? 0) : Number.POSITIVE_INFINITY
    if (last && lastSize + size <= DEBUG_FILE_BYTES) return files.appendText(last.path, text)
    sequence += 1
    await files.appendText(`${folder}mobile-debug-${String(now).padStart(13, '0')}-${sequence}.ndjson`, text)
    // The new file is written first, so a failed append costs no old file.
    if (kept.length >= DEBUG_FILE_COUNT && kept[0]) await files.remove(kept[0].path)
  })

export const clearMobileDebugFiles = (): Promise<void> =>
  inOrder(async () => {
    for (const name of await files.list(folder)) if (NAME.test(name)) await files.remove(folder + name)
  })

/** All of them in one file. */
export const copyMobileDebugFiles = (target: string): Promise<void> =>
  inOrder(async () => {
    const writer = await files.openWriter(target)
    try {
      for (const { path } of await prune(Date.now())) await writer.write(await files.readBytes(path))
    } finally {
      await writer.close()
    }
  })
