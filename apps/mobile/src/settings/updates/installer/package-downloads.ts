/*
 * Keeps downloaded packages in one cache folder and fetches them so that a broken transfer can go
 * on. A download clears out old files, returns a finished package if there is one, and otherwise
 * appends to a partial file that is renamed once it is whole. The names carry a digest of URL and
 * identity, so another identity never picks up the same file. Downloads run inside the shared
 * queue; copyPackage does not enter it itself, so its caller has to.
 */
import { createSerialQueue } from '@/lib/serial-queue'
import { sha256 } from '@/platform/device/crypto'
import { files } from '@/platform/files/files'
import { resumeDownload } from '@/platform/files/resumable-download'
import { cancelled, throwIfAborted } from './cancellation'
import { downloadOnWifi } from './wifi-rule'

const FOLDER = `${files.cacheDirectory}zephyn-updates/`
const OURS = /^update-(?:[0-9]+-[a-z0-9]+|(?:resume|ready)-[a-f0-9]{64})\.apk$/
const HANDED_OVER = /^update-[0-9]+-[a-z0-9]+\.apk$/
const COPY_KEPT_MS = 86_400_000
const STALL_MS = 90_000

/** Whatever touches the folder of packages, one after the other. */
export const inPackageOrder = createSerialQueue()

export type ReportProgress = (fraction: number | null) => void

/** The path of the whole package. What came before a break is not fetched again. */
export const downloadPackage = (
  url: string,
  signal: AbortSignal,
  onProgress: ReportProgress,
  identity: string | null,
  wifiOnly = false,
): Promise<string> =>
  inPackageOrder(async () => {
    throwIfAborted(signal)
    // JSON keeps the two values apart, and a null identity differs from the text "null".
    const digest = digestOf(JSON.stringify([url, identity]))
    const partial = `${FOLDER}update-resume-${digest}.apk`
    const ready = `${FOLDER}update-ready-${digest}.apk`
    await cleanUp([partial, ready], signal)
    if (await files.info(ready)) return ready
    await files.makeDirectory(FOLDER)
    const transfer = (attempt: AbortSignal) => transferPackage({ url, partial, ready, signal: attempt, onProgress })
    return wifiOnly ? downloadOnWifi(transfer, signal) : transfer(signal)
  })

function digestOf(text: string): string {
  return Array.from(sha256(new TextEncoder().encode(text)), (byte) => byte.toString(16).padStart(2, '0')).join('')
}

/** Other packages go at once; what the system's installer may still read stays for a day. */
async function cleanUp(kept: string[], signal: AbortSignal): Promise<void> {
  for (const name of await files.list(FOLDER)) {
    throwIfAborted(signal)
    const path = FOLDER + name
    if (!OURS.test(name) || kept.includes(path)) continue
    const info = await files.info(path)
    // Without a modification time the copy counts as old and is removed.
    const isInUse = HANDED_OVER.test(name) && (info?.modifiedAt ?? 0) >= Date.now() - COPY_KEPT_MS
    if (!isInUse) await files.remove(path).catch(() => undefined)
  }
  throwIfAborted(signal)
}

interface Transfer {
  url: string
  partial: string
  ready: string
  signal: AbortSignal
  onProgress: ReportProgress
}

async function transferPackage(transfer: Transfer): Promise<string> {
  const { partial, ready, signal } = transfer
  throwIfAborted(signal)
  // The size of the partial file is the offset to go on from; no file means 0.
  const offset = (await files.info(partial))?.size ?? 0
  try {
    await fetchRest(transfer, offset)
  } catch (error) {
    // HTTP 416 says that the requested range does not fit the file. Only a resumed transfer can be
    // cured by starting at 0; with offset 0 the error goes on to the caller.
    if (offset === 0 || signal.aborted || !String(error).includes('HTTP 416')) throw error
    // The sender has another file by now.
    await files.remove(partial)
    await fetchRest(transfer, 0)
  }
  // The rename comes last, so a file under the ready name is a whole one.
  await files.rename(partial, ready)
  return ready
}

async function fetchRest({ url, partial, signal, onProgress }: Transfer, offset: number): Promise<void> {
  throwIfAborted(signal)
  const attempt = new AbortController()
  const stop = () => attempt.abort()
  // Aborts the attempt after 90 seconds without progress; each report starts the time anew.
  let stall = setTimeout(stop, STALL_MS)
  signal.addEventListener('abort', stop, { once: true })
  try {
    const isWhole = await resumeDownload(url, partial, offset, {
      signal: attempt.signal,
      onProgress(written, total) {
        // A late report must not start the timer again after the abort.
        if (attempt.signal.aborted) return
        clearTimeout(stall)
        stall = setTimeout(stop, STALL_MS)
        // 30 of 120 bytes give 0.25; an unknown total gives null.
        onProgress(total > 0 ? Math.min(1, Math.max(0, written / total)) : null)
      },
    })
    if (!isWhole) throw cancelled()
  } finally {
    clearTimeout(stall)
    signal.removeEventListener('abort', stop)
  }
}

/** The system's installer gets a copy: the package itself stays for another attempt. */
export async function copyPackage(path: string): Promise<string> {
  // The name has to match HANDED_OVER, or cleanUp would not know the copy. A random value of 0
  // leaves nothing after slice, hence the '0'.
  const copy = `${FOLDER}update-${Date.now()}-${Math.random().toString(36).slice(2, 10) || '0'}.apk`
  await files.copy(path, copy)
  return copy
}
