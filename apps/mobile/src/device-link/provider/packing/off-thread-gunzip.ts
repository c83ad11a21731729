/*
 * Turns base64 gzip text into plain text, choosing the thread by size. Small input is decoded at
 * once on the calling thread, while large input goes to a worker schedule that must answer before
 * a timeout. A worker that is missing, fails or stays silent leads back to the calling thread, but
 * an exceeded size limit is thrown. The schedule is created once per decoder and shared by its
 * calls, so one timeout turns it off for all later calls too.
 */
import { decodeBase64 } from 'tamber-shared/base64'
import { type Clock, systemClock } from '@/lib/clock'
import { systemGunzip } from '@/platform/device/system-gunzip'
import type { SystemGunzip } from '@/platform/device/system-gunzip-types'
import { createWorkerRuntime } from '@/platform/device/worker-runtime'
import { recordGunzip } from '../metering/jank-metrics'
import { decodeGzipBase64TextBounded, type GunzipResult, gunzipBase64Worklet } from './gunzip-worklet'

export const OFF_THREAD_GUNZIP_MIN_BASE64_CHARS = 65_536
export const OFF_THREAD_GUNZIP_MIN_OUTPUT_BYTES = 262_144
export const OFF_THREAD_GUNZIP_TIMEOUT_MS = 10_000

export type GunzipSchedule = (base64: string, maxBytes: number) => Promise<GunzipResult>
export type GunzipDecoder = (base64: string, maxBytes: number) => Promise<string>

export interface OffThreadGunzipOptions {
  /** Null where there is no worker. Asked once, at the first large input. */
  createSchedule: () => GunzipSchedule | null
  decodeOnThread?: (base64: string, maxBytes: number) => string
  minBase64Chars?: number
  minOutputBytes?: number
  timeoutMs?: number
  clock?: Clock
}

/** The size that the end of the gzip text announces; costs nothing, whatever the size. */
export function gzipUncompressedSizeHint(base64: string): number | null {
  // Whole groups of four characters let the last twelve be decoded on their own; with padding they
  // give 7 to 9 bytes, enough for the four that are needed.
  if (base64.length < 12 || base64.length % 4 !== 0) return null
  try {
    const tail = atob(base64.slice(-12))
    if (tail.length < 4) return null
    const bytes = Uint8Array.from(tail, (character) => character.charCodeAt(0))
    // Gzip ends with the unpacked length modulo 2^32, lowest byte first: the bytes 00 00 04 00
    // read as 262,144, just enough to count as large. The number only helps to choose the thread;
    // maxBytes is passed on separately as the limit.
    return new DataView(bytes.buffer).getUint32(bytes.length - 4, true)
  } catch {
    return null
  }
}

/** Unpacks large answers beside the event thread, so that the screen does not stand still meanwhile. */
export function createOffThreadGunzip(options: OffThreadGunzipOptions): GunzipDecoder {
  const {
    createSchedule,
    decodeOnThread = decodeGzipBase64TextBounded,
    minBase64Chars = OFF_THREAD_GUNZIP_MIN_BASE64_CHARS,
    minOutputBytes = OFF_THREAD_GUNZIP_MIN_OUTPUT_BYTES,
    timeoutMs = OFF_THREAD_GUNZIP_TIMEOUT_MS,
    clock = systemClock,
  } = options
  /** Undefined before the first use, null once there is none or it failed to answer. */
  let schedule: GunzipSchedule | null | undefined

  function decodeHere(base64: string, maxBytes: number, fallback: boolean): string {
    const startedAt = clock.monotonic()
    try {
      return decodeOnThread(base64, maxBytes)
    } finally {
      // In the finally block, so that time spent on a decode that throws is metered as well.
      recordGunzip({ offThread: false, onThreadMs: clock.monotonic() - startedAt, fallback })
    }
  }

  function currentSchedule(): GunzipSchedule | null {
    if (schedule === undefined) {
      try {
        schedule = createSchedule()
      } catch {
        schedule = null
      }
    }
    return schedule
  }

  /** The worker's answer, or null when it gave none. */
  function ask(worker: GunzipSchedule, base64: string, maxBytes: number): Promise<GunzipResult | null> {
    return new Promise((resolve) => {
      const timer = clock.setTimeout(() => {
        // Null, unlike undefined, keeps currentSchedule from creating another worker. A worker
        // that merely rejects stays in use for the next call.
        if (schedule === worker) schedule = null
        resolve(null)
      }, timeoutMs)
      const answer = (result: GunzipResult | null) => {
        clock.clearTimeout(timer)
        resolve(result)
      }
      // Calling the worker inside then turns a synchronous throw into a rejection, so both end as
      // null. An answer after the timeout changes nothing, because the promise is already
      // resolved.
      Promise.resolve()
        .then(() => worker(base64, maxBytes))
        .then(answer, () => answer(null))
    })
  }

  return async (base64, maxBytes) => {
    // Either size is enough: a short text may unpack to a very long one. An unreadable hint counts
    // as 0, which leaves the decision to the text length.
    const isLarge = base64.length >= minBase64Chars || (gzipUncompressedSizeHint(base64) ?? 0) >= minOutputBytes
    if (!isLarge) return decodeHere(base64, maxBytes, false)
    const worker = currentSchedule()
    const result = worker && (await ask(worker, base64, maxBytes))
    if (result?.ok) {
      recordGunzip({ offThread: true })
      return result.text
    }
    // Too large is a final answer; decoding again here would only hold up the calling thread.
    if (result?.limitExceeded) throw new RangeError(result.message)
    return decodeHere(base64, maxBytes, true)
  }
}

const systemSchedule =
  (gunzip: SystemGunzip): GunzipSchedule =>
  async (base64, maxBytes) => {
    const packed = decodeBase64(base64)
    // Without limitExceeded this counts as a failed worker, so the decoder tries the same text on
    // the calling thread.
    if (!packed) return { ok: false, limitExceeded: false, message: 'invalid base64' }
    const text = await gunzip(packed, maxBytes)
    if (text !== null) return { ok: true, text }
    // A null from the system gunzip is taken as an exceeded limit and so reaches the caller as a
    // RangeError, without a second attempt.
    return { ok: false, limitExceeded: true, message: `gzip content exceeds ${maxBytes} bytes` }
  }

export const gunzipBase64OffThread: GunzipDecoder = createOffThreadGunzip({
  createSchedule() {
    // The worker runtime is created only where the system offers no gunzip; if that gives nothing
    // either, large input is decoded on the calling thread.
    if (systemGunzip) return systemSchedule(systemGunzip)
    const runtime = createWorkerRuntime('zephyn-gunzip')
    return runtime && ((base64, maxBytes) => runtime.run(gunzipBase64Worklet, base64, maxBytes))
  },
})
