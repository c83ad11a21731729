import { RELAY_AUTHORIZATION_SCHEME } from 'tamber-shared/relay-auth'
import { abortAfter } from '@/lib/abort'
import { CodedError } from '@/lib/coded-error'
import { asRecord, parseJson, readName, type UnknownRecord } from '@/lib/read-record'
import { httpRequest } from '@/platform/network/http'
import { selfHostedRelayAuthorizationFor } from './self-hosted-relay'

/** A request to a cloud service that was refused, or that got no answer (`status` 0). */
export class ApiError extends CodedError {
  readonly status: number
  readonly details: UnknownRecord | null

  constructor(code: string, status: number, message: string, details: UnknownRecord | null = null) {
    super(code, message)
    this.name = 'ApiError'
    this.status = status
    this.details = details
  }
}

export interface ApiRequestOptions {
  baseUrl: string
  method?: string
  /** Sent as JSON. */
  body?: unknown
  headers?: Record<string, string>
  cache?: RequestCache
  redirect?: RequestRedirect
  timeoutMs?: number
  signal?: AbortSignal
}

/** What the authenticated request takes; `assertCurrent` throws once the caller's own scope is gone. */
export interface ApiFetchOptions extends ApiRequestOptions {
  assertCurrent?: () => void
}

const DEFAULT_TIMEOUT_MS = 30_000

/**
 * One request with the given access token, or none. To a relay of the user's own it sends that relay's credential or
 * nothing: whoever runs the relay must never be handed the account.
 */
export async function apiFetchRaw<Answer = unknown>(
  path: string,
  options: ApiRequestOptions & { token?: string | null },
): Promise<Answer> {
  const { baseUrl, method = 'GET', body, cache, redirect, timeoutMs = DEFAULT_TIMEOUT_MS, signal } = options
  const authorization = authorizationFor(baseUrl, options.token)
  const headers: Record<string, string> = {
    Accept: 'application/json',
    ...(body !== undefined && { 'Content-Type': 'application/json' }),
    ...options.headers,
    ...(authorization && { Authorization: authorization }),
  }

  // The limit holds for the whole answer, not only until it begins.
  const limit = abortAfter(timeoutMs, signal)
  let response: Response
  let text: string
  try {
    response = await httpRequest(baseUrl + path, {
      method,
      headers,
      ...(body !== undefined && { body: JSON.stringify(body) }),
      cache,
      redirect,
      signal: limit.signal,
    })
    text = await response.text()
  } catch {
    if (signal?.aborted) throw new ApiError('ABORTED', 0, 'Request was cancelled')
    if (limit.signal.aborted) throw new ApiError('REQUEST_TIMEOUT', 0, 'Request timed out')
    throw new ApiError('NETWORK_ERROR', 0, 'Network request failed')
  } finally {
    limit.done()
  }

  const answer = text === '' ? null : parseJson(text)
  if (!response.ok) throw refusal(response.status, answer)
  if (answer === undefined) throw new ApiError('INVALID_RESPONSE', response.status, 'The answer is not JSON')
  return answer as Answer
}

function authorizationFor(baseUrl: string, token: string | null | undefined): string | null {
  const relay = selfHostedRelayAuthorizationFor(baseUrl)
  if (relay) return relay.kind === 'relay' ? `${RELAY_AUTHORIZATION_SCHEME} ${relay.credential}` : null
  return token ? `Bearer ${token}` : null
}

function refusal(status: number, answer: unknown): ApiError {
  const body = asRecord(answer)
  const error = asRecord(body?.error) ?? body
  const code = readName(error?.code, 128) ?? `HTTP_${status}`
  return new ApiError(
    code,
    status,
    readName(error?.message) ?? `Request failed with status ${status}`,
    asRecord(error?.details),
  )
}
