import { abortAfter } from '@/lib/abort'
import { httpRequest } from '@/platform/network/http'
import type { RelayFetch } from '../client/self-hosted/relay-requests'

/**
 * Requests to a relay that the user has chosen and not joined yet. The limit holds for the whole answer: a server that
 * only begins one would keep the user waiting without end.
 */
export const createRelayJoinFetch =
  (timeoutMs: number): RelayFetch =>
  async (url, request) => {
    const limit = abortAfter(timeoutMs, request.signal)
    try {
      const response = await httpRequest(url, { ...request, signal: limit.signal, mayBePlain: true })
      const text = await response.text()
      return { status: response.status, ok: response.ok, json: async () => JSON.parse(text) }
    } finally {
      limit.done()
    }
  }
