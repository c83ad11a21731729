/*
 * Sends requests to a relay's device-link API and brings the outcome into one shape. An HTTP error
 * status is returned for the caller to judge, while a missing answer or a cancellation is thrown
 * as `RelayJoinError`.
 */
import { RELAY_AUTHORIZATION_SCHEME } from 'tamber-shared/relay-auth'
import { asRecord, type UnknownRecord } from '@/lib/read-record'
import { RelayJoinError } from './relay-join-error'

const API = '/api/device-link'

export interface RelayFetchRequest {
  method: string
  headers?: Record<string, string>
  body?: string
  signal?: AbortSignal
}
export type RelayFetch = (
  url: string,
  request: RelayFetchRequest,
) => Promise<{ status: number; ok: boolean; json(): Promise<unknown> }>

export interface RelayReply {
  status: number
  ok: boolean
  /** Empty when the answer is no record. */
  body: UnknownRecord
}

/** One request to a relay. Any answer counts; only its absence is an error. */
export async function requestRelay(
  fetch: RelayFetch,
  baseUrl: string,
  path: string,
  request: RelayFetchRequest,
): Promise<RelayReply> {
  try {
    const response = await fetch(baseUrl + API + path, request)
    // A body that is not JSON must not hide the status, so it becomes an empty record.
    const body = asRecord(await response.json().catch(() => null)) ?? {}
    // An abort while the body is read would be swallowed by the catch above and look like an empty
    // answer.
    if (request.signal?.aborted) throw new Error('aborted')
    return { status: response.status, ok: response.ok, body }
  } catch (error) {
    // The signal is asked rather than the error, whose form depends on the fetch passed in.
    if (request.signal?.aborted) throw new RelayJoinError('CANCELLED', 'cancelled')
    throw new RelayJoinError('UNREACHABLE', (error as Error | null)?.message || 'request failed')
  }
}

/** As the relay gave them: whoever uses one checks the owner's signature first. */
export async function fetchRelayCertificates(
  fetch: RelayFetch,
  baseUrl: string,
  credential: string,
  signal?: AbortSignal,
): Promise<unknown[]> {
  const headers = { Authorization: `${RELAY_AUTHORIZATION_SCHEME} ${credential}` }
  const { status, ok, body } = await requestRelay(fetch, baseUrl, '/relay/certs', { method: 'GET', headers, signal })
  if (ok && Array.isArray(body.certs)) return body.certs
  throw new RelayJoinError('FAILED', `certificate list unavailable (${status})`)
}
