import type { Readable } from 'node:stream'
import type { ServiceErrorBody } from 'tamber-shared/http'

/** What a handler returns when its answer is more than a JSON body with status 200. */
export class Reply {
  readonly status: number
  readonly body: string | Uint8Array | Readable | null
  readonly headers: Record<string, string>
  constructor(status: number, body: string | Uint8Array | Readable | null, headers: Record<string, string> = {}) {
    this.status = status
    this.body = body
    this.headers = headers
  }
}

export const json = (body: unknown, status = 200, headers: Record<string, string> = {}) =>
  new Reply(status, JSON.stringify(body), { 'content-type': 'application/json; charset=utf-8', ...headers })

/** A page of the sandbox itself: nothing from elsewhere runs in it, and no other site may frame it. */
export const html = (body: string, status = 200, contentPolicy = "default-src 'none'; style-src 'unsafe-inline'") =>
  new Reply(status, body, {
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': contentPolicy,
    'referrer-policy': 'no-referrer',
  })

export const redirect = (location: string) => new Reply(303, null, { location, 'referrer-policy': 'no-referrer' })

export const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`)

/** Thrown by handlers: the service's refusal, in the one form that every client reads. */
export class Refusal extends Error {
  readonly status: number
  readonly code: string
  readonly details: Record<string, unknown> | undefined
  readonly headers: Record<string, string>
  constructor(
    status: number,
    code: string,
    message: string,
    options: { details?: Record<string, unknown>; headers?: Record<string, string> } = {},
  ) {
    super(message)
    this.status = status
    this.code = code
    this.details = options.details
    this.headers = options.headers ?? {}
  }
  reply(): Reply {
    const { code, message, details } = this
    const body: ServiceErrorBody = { error: { code, message, ...(details && { details }) } }
    return json(body, this.status, this.headers)
  }
}

export const notFound = (what = 'There is nothing here') => new Refusal(404, 'NOT_FOUND', what)
export const invalidParams = (message: string) => new Refusal(400, 'INVALID_PARAMS', message)
export const rateLimited = (seconds: number) =>
  new Refusal(429, 'RATE_LIMITED', 'Too many requests', { headers: { 'retry-after': String(seconds) } })
