import { asRecord, readText } from '@/lib/read-record'

/** What the auth client reads from a refusal beside its body's schema. Codes and ids end up in logs, hence the tests. */

export interface AuthHttpResponse {
  readonly status: number
  readonly headers: { get(name: string): string | null }
  json(): Promise<unknown>
}

const IDENTIFIER = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/
const PHONE_LIKE = /^(?:\+\d{1,3}[\s.-]?)?(?:\d[\s.-]?){6,14}\d$/
const CREDENTIAL_PREFIX = /^(?:(?:sk|pk|rk|ak)-|gh[pousr]_|github_pat_|xox[abeprs]-|xapp-)/i
const AUTH_SCHEME_PREFIX = /^(?:bearer|basic|token)(?:\s|[sp]k-|[A-Za-z0-9._:-]{8})/i

function logSafeCode(code: string | undefined): string | undefined {
  return code && IDENTIFIER.test(code) && !PHONE_LIKE.test(code) && !CREDENTIAL_PREFIX.test(code) ? code : undefined
}

export function authRequestId(response: Pick<AuthHttpResponse, 'headers'>): string | undefined {
  return ['x-request-id', 'x-litellm-call-id']
    .map((header) => response.headers.get(header)?.trim())
    .find((id) => logSafeCode(id) !== undefined && !AUTH_SCHEME_PREFIX.test(id as string))
}

/** When a refused request may be repeated, by the phone's clock; a date is measured against the server's own. */
export function retryAfterDeadline(response: Pick<AuthHttpResponse, 'headers'>): number | undefined {
  const value = response.headers.get('retry-after')?.trim()
  if (!value) return undefined
  const now = Date.now()
  const deadline = /^\d+$/.test(value) ? now + Number(value) * 1000 : dateDeadline(value, response, now)
  const isTime = Number.isInteger(deadline) && deadline >= 0 && deadline <= 8_640_000_000_000_000
  return isTime ? Math.max(now, deadline) : undefined
}

function dateDeadline(value: string, response: Pick<AuthHttpResponse, 'headers'>, now: number): number {
  // Without a day or month name a parser would make dates of almost anything.
  if (!/[A-Za-z]{3}/.test(value)) return Number.NaN
  const until = Date.parse(value)
  const served = Date.parse(response.headers.get('date') ?? '')
  return Number.isNaN(served) ? until : now + Math.max(0, until - served)
}

export function readAuthRefusal(body: unknown): { code?: string; message?: string } {
  const envelope = asRecord(body)
  const error = asRecord(envelope?.error)
  const text = (name: string) => readText(error?.[name]) ?? readText(envelope?.[name]) ?? undefined
  return { code: logSafeCode(text('code')), message: text('message') }
}
