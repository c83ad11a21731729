/*
 * Uploads one attachment by PUT, with a second attempt for failures that may pass. The two senders
 * at the end only supply the attempt, for a body in memory or for a file; the shared loop adds
 * time limits, cancelling and the pause. Each attempt races against its timer and the caller's
 * signal, so a request can be given up and still be answered later. Such a late success is
 * reported only if the upload as a whole fails.
 */
import { i18n } from '@/i18n/i18n'
import { type Clock, sleep, systemClock, type Timer } from '@/lib/clock'
import { errorMessage, WordedError } from '@/lib/coded-error'
import { createDeferred } from '@/lib/deferred'
import { uploadFileNative } from '@/platform/files/file-upload'
import { httpRequest } from '@/platform/network/http'
import type { AttachmentBody } from './attachment-files'
import { effectiveUploadMimeType } from './attachment-kinds'

const PUT_ATTEMPTS = 2
const PAUSE_MS = 800
const BODY_LIMIT_MS = 120_000
const FILE_IDLE_LIMIT_MS = 60_000
const DETAIL_LENGTH = 120

export interface PutAnswer {
  status: number
  body?: string
}
export type PutAttempt = (signal: AbortSignal, onProgress: (sent: number) => void) => Promise<PutAnswer>
export interface PutOptions {
  signal?: AbortSignal
  /** An attempt that was given up has stored the object after all. */
  onLateSuccess?: () => void
  clock?: Clock
}

const isStored = ({ status }: PutAnswer) => status >= 200 && status <= 299
/**
 * Status 0 means that no answer came. A 403, by contrast, would be the same the second time and
 * ends the upload at once.
 */
const mayPass = (status: number) => status === 0 || status === 408 || status === 429 || status >= 500
const cancelled = () => new WordedError(i18n.t('composer.upload.cancelled'))

export const buildMobileAttachmentUploadHeaders = (mimeType?: string): Record<string, string> => ({
  'Content-Type': effectiveUploadMimeType(mimeType),
  'x-oss-object-acl': 'private',
})

/** What went wrong in words, with the answer's status (0: there was none), by which callers tell what may pass. */
class UploadError extends WordedError {
  readonly status: number
  constructor(status: number, text: string) {
    super(text)
    this.status = status
  }
}

/**
 * Takes only the short error code from the storage's XML answer: `<Code>AccessDenied</Code>` adds
 * " (AccessDenied)" to the message. Without a match the status stands alone.
 */
function refusal({ status, body }: PutAnswer): Error {
  const code = /<Code>([^<]{1,64})<\/Code>/.exec(body ?? '')?.[1]
  return new UploadError(status, i18n.t('composer.upload.failedHttp', { status, code: code ? ` (${code})` : '' }))
}
function roadFailure(error: unknown): Error {
  const line = errorMessage(error).split('\n', 1)[0] as string
  const detail = line.length > DETAIL_LENGTH ? `${line.slice(0, DETAIL_LENGTH)}…` : line
  return new UploadError(0, i18n.t('composer.upload.failedNetwork', { detail }))
}

/** Two attempts at one upload. With `progressive`, an attempt lives for as long as bytes keep leaving. */
export async function putAttachmentWithRecovery(
  attempt: PutAttempt,
  { signal, onLateSuccess, clock = systemClock }: PutOptions,
  progressive: boolean,
): Promise<void> {
  let hasFailed = false
  // Holds late successes while a further attempt may still succeed, in which case they are dropped
  // unreported. Once `hasFailed` is set, `noteLate` reports directly instead.
  const late: PutAnswer[] = []
  const noteLate = (answer: PutAnswer) => {
    if (!isStored(answer)) return
    if (hasFailed) onLateSuccess?.()
    else late.push(answer)
  }

  /** Null when the object is stored, else what went wrong and whether it may pass. */
  async function tryOnce(): Promise<{ error: Error; mayPass: boolean } | null> {
    const controller = new AbortController()
    const ended = createDeferred<{ error: Error; mayPass: boolean }>()
    let isOver = false
    let timer: Timer | null = null
    let mostSent = 0
    // The first ending wins. The reason is settled before the abort, because the abort makes the
    // attempt itself fail, and that network error must not hide the timeout or the cancelling.
    const end = (error: Error, passes: boolean) => {
      if (isOver) return
      isOver = true
      ended.resolve({ error, mayPass: passes })
      controller.abort()
    }
    const restart = () => {
      clock.clearTimeout(timer)
      // With progress, this is the longest silence allowed, since `restart` runs again whenever
      // more bytes have left. Without it, the timer is set once and limits the whole attempt.
      const limit = progressive ? FILE_IDLE_LIMIT_MS : BODY_LIMIT_MS
      timer = clock.setTimeout(() => end(new UploadError(0, i18n.t('composer.upload.timeout')), true), limit)
    }
    const onAbort = () => end(cancelled(), false)
    signal?.addEventListener('abort', onAbort, { once: true })
    restart()
    const answered = attempt(controller.signal, (sent) => {
      // Only a new maximum counts as progress. Reports of 100, 100 and 90 restart the timer once,
      // so a stalled upload that repeats its number still times out.
      if (isOver || !progressive || !Number.isFinite(sent) || sent <= mostSent) return
      mostSent = sent
      restart()
    }).then(
      (answer) => {
        if (isOver) noteLate(answer)
        return isStored(answer) ? null : { error: refusal(answer), mayPass: mayPass(answer.status) }
      },
      (error) => ({ error: roadFailure(error), mayPass: true }),
    )
    try {
      return await Promise.race([answered, ended.promise])
    } finally {
      // Also needed after an ordinary answer: a progress report that comes in afterwards must not
      // start a new timer.
      isOver = true
      clock.clearTimeout(timer)
      signal?.removeEventListener('abort', onAbort)
    }
  }

  for (let count = 1; ; count++) {
    // A signal aborted before the attempt fires no event any more, so `onAbort` would miss it.
    // This also catches an abort during the pause.
    if (signal?.aborted) throw cancelled()
    const failure = await tryOnce()
    if (!failure) return
    // A passing failure at count 1 waits 800 ms and tries again; at count 2 it is final.
    if (failure.mayPass && count < PUT_ATTEMPTS) {
      await sleep(PAUSE_MS, clock)
      continue
    }
    hasFailed = true
    // For example, the first attempt times out but is stored during the pause, and the second is
    // refused. The caller hears of the stored object and still gets the error.
    if (late.length > 0) onLateSuccess?.()
    throw failure.error
  }
}

export const putMobileAttachmentUpload = (
  url: string,
  body: AttachmentBody,
  mimeType?: string,
  options: Pick<PutOptions, 'clock'> = {},
): Promise<void> =>
  putAttachmentWithRecovery(
    async (signal) => {
      const headers = buildMobileAttachmentUploadHeaders(mimeType)
      const response = await httpRequest(url, { method: 'PUT', headers, body: body as BodyInit, signal })
      // The body is read only for a failure, where `refusal` looks for the error code. If it
      // cannot be read, the status is enough.
      return { status: response.status, body: response.ok ? '' : await response.text().catch(() => '') }
    },
    options,
    false,
  )

/** `signedHeaders`: the address was signed for these, and takes no others. */
export const putMobileAttachmentUploadFromFile = (
  url: string,
  path: string,
  mimeType?: string,
  options: PutOptions & { signedHeaders?: Record<string, string>; uploadFileNative?: typeof uploadFileNative } = {},
): Promise<void> => {
  const { signedHeaders, uploadFileNative: send = uploadFileNative } = options
  // Signed headers replace the usual ones entirely, so `mimeType` has no effect beside them.
  const headers = signedHeaders ? { ...signedHeaders } : buildMobileAttachmentUploadHeaders(mimeType)
  return putAttachmentWithRecovery(
    (signal, onProgress) => send(url, path, { headers, signal, onProgress }),
    options,
    true,
  )
}
