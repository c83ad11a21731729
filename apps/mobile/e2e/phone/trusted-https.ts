/*
 * Sends a request through Node's https, which accepts a certificate authority for a single call,
 * and turns the answer into a web `Response` with a streamed body.
 */
import { request } from 'node:https'
import { Readable } from 'node:stream'
import type { ReadableStream } from 'node:stream/web'

/** `fetch` for a server whose certificate only this phone knows. */
export function fetchTrusted(url: string, init: globalThis.RequestInit, certificate: string): Promise<Response> {
  return new Promise((resolve, reject) => {
    const { method, signal } = init
    const headers = Object.fromEntries(new Headers(init.headers))
    const sent = request(url, { method, headers, ca: certificate, signal: signal ?? undefined }, (answer) => {
      const status = answer.statusCode ?? 0
      // `Response` throws if it is given a body with these statuses.
      const hasBody = status !== 204 && status !== 304
      const body = hasBody ? (Readable.toWeb(answer) as ReadableStream<Uint8Array>) : null
      // Node gives repeated headers such as set-cookie as an array; `String` joins them with
      // commas.
      const received = Object.entries(answer.headers).map(([name, value]) => [name, String(value)] as [string, string])
      resolve(new Response(body as unknown as BodyInit | null, { status, headers: received }))
    })
    sent.on('error', reject)
    sent.end(init.body)
  })
}
