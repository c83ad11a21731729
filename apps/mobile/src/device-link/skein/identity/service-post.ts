import { abortAfter } from '@/lib/abort'
import { CodedError, errorCode } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import { httpRequest } from '@/platform/network/http'

const TIMEOUT_MS = 12_000
const SERVICE_CODE = /^[A-Z0-9_]{1,80}$/
const FINAL = /INVALID|DENIED|REVOKED|UNAUTHORIZED|FORBIDDEN|SCOPE_CHANGED|OWNER_CHANGED/

export class SkeinServiceError extends CodedError {
  /** 0 when no answer came. */
  readonly status: number

  constructor(status: number, code: string) {
    super(code)
    this.status = status
  }
}

/** One question to the network's service, before the phone has a certificate to sign with. */
export async function postToService(
  baseUrl: string,
  path: string,
  body: unknown,
  guard: () => void,
  authorization?: string,
): Promise<unknown> {
  guard()
  const limit = abortAfter(TIMEOUT_MS)
  let status = 0
  try {
    const response = await httpRequest(`${baseUrl}${path}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...(authorization && { authorization }) },
      body: JSON.stringify(body),
      redirect: 'error',
      signal: limit.signal,
    })
    guard()
    status = response.status
    const answer: unknown = await response.json()
    guard()
    if (response.ok) return answer
    const code = asRecord(asRecord(answer)?.error)?.code
    throw new SkeinServiceError(
      status,
      typeof code === 'string' && SERVICE_CODE.test(code) ? code : `SKEIN_REQUEST_${status}`,
    )
  } catch (error) {
    guard()
    if (error instanceof SkeinServiceError) throw error
    if (status >= 400) throw new SkeinServiceError(status, `SKEIN_REQUEST_${status}`)
    if (limit.signal.aborted) throw new SkeinServiceError(0, 'SKEIN_REQUEST_TIMEOUT')
    if (error instanceof TypeError) throw new SkeinServiceError(0, 'SKEIN_NETWORK_ERROR')
    throw error
  } finally {
    limit.done()
  }
}

/** Whether the service may give another answer later. */
export function enrollmentUnavailable(error: unknown): boolean {
  if (FINAL.test(errorCode(error) ?? '')) return false
  const status = (error as { status?: unknown } | null)?.status
  return status === 0 || status === 429 || (typeof status === 'number' && status >= 500 && status <= 599)
}
