import { abortAfter } from '@/lib/abort'
import { httpRequest } from '@/platform/network/http'
import type { RelayFetch } from '../client/self-hosted/relay-requests'

/** Requests to a relay that the user has chosen and not joined yet. The limit holds until the answer begins. */
export const createRelayJoinFetch =
  (timeoutMs: number): RelayFetch =>
  async (url, request) => {
    const limit = abortAfter(timeoutMs, request.signal)
    try {
      return await httpRequest(url, { ...request, signal: limit.signal, mayBePlain: true })
    } finally {
      limit.done()
    }
  }
