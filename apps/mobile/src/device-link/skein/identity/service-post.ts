/*
 * Posts JSON to a network's service and sorts the outcomes. `askUnsigned` returns the answer
 * whatever its status, and turns timeouts and network failures into errors with status 0.
 * `postToService` adds the guard and throws on a refusal, and `enrollmentUnavailable` then reads
 * code and status to tell whether trying later makes sense.
 */
import { refusalCode } from 'tamber-shared/http'
import { abortAfter } from '@/lib/abort'
import { CodedError, errorCode } from '@/lib/coded-error'
import { httpRequest } from '@/platform/network/http'

const TIMEOUT_MS = 12_000
/**
 * Matched anywhere in a code, so `SKEIN_OWNER_CHANGED` is final too.
 */
const FINAL = /INVALID|DENIED|REVOKED|UNAUTHORIZED|FORBIDDEN|SCOPE_CHANGED|OWNER_CHANGED/

export class SkeinServiceError extends CodedError {
  /** 0 when no answer came. */
  readonly status: number

  constructor(status: number, code: string) {
    super(code)
    this.status = status
  }
}

interface UnsignedRequest {
  authorization?: string | undefined
  signal?: AbortSignal | undefined
  /** The user has agreed to this address, also without encryption. */
  mayBePlain?: boolean
}

/** One question to a network's service, before the phone has a certificate to sign with. Any answer counts. */
export async function askUnsigned(url: string, body: unknown, request: UnsignedRequest = {}) {
  const { authorization, signal, mayBePlain } = request
  const limit = abortAfter(TIMEOUT_MS, signal)
  try {
    const response = await httpRequest(url, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...(authorization && { authorization }) },
      body: JSON.stringify(body),
      redirect: 'error',
      signal: limit.signal,
      mayBePlain,
    })
    const answer: unknown = await response.json().catch((error) => {
      // The limit also covers reading the body. Without this, running out of time there would pass
      // for an answer that isn't JSON, which becomes null.
      if (limit.signal.aborted) throw error
      return null
    })
    return { status: response.status, isFine: response.ok, answer }
  } catch (error) {
    if (limit.hasExpired()) throw new SkeinServiceError(0, 'SKEIN_REQUEST_TIMEOUT')
    if (error instanceof TypeError) throw new SkeinServiceError(0, 'SKEIN_NETWORK_ERROR')
    throw error
  } finally {
    limit.done()
  }
}

/** Its answer, unless it refuses. */
export async function postToService(
  baseUrl: string,
  path: string,
  body: unknown,
  guard: () => void,
  authorization?: string,
): Promise<unknown> {
  guard()
  // The guard runs after a failure too, and if it throws, its error replaces the request's.
  const { status, isFine, answer } = await askUnsigned(baseUrl + path, body, { authorization }).finally(guard)
  if (isFine) return answer
  throw new SkeinServiceError(status, refusalCode(answer) ?? `SKEIN_REQUEST_${status}`)
}

/** Whether the service may give another answer later. */
export function enrollmentUnavailable(error: unknown): boolean {
  // The code goes before the status: a 503 whose code contains `REVOKED` is still final.
  if (FINAL.test(errorCode(error) ?? '')) return false
  const status = (error as { status?: unknown } | null)?.status
  return status === 0 || status === 429 || (typeof status === 'number' && status >= 500 && status <= 599)
}
