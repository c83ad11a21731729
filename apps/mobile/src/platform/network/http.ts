import { refusePlainHttp } from './plain-http'

export interface HttpRequestOptions {
  method?: string
  headers?: Record<string, string>
  body?: BodyInit | null
  /** The request fails with `TIMEOUT` when no answer has begun by then. */
  timeoutMs?: number
  signal?: AbortSignal | null
  cache?: RequestCache
  redirect?: RequestRedirect
  /** The user has agreed to this address, also without encryption. */
  mayBePlain?: boolean
}

class HttpTimeoutError extends Error {
  readonly code = 'TIMEOUT'
}

/** A request with a deadline. Any answer counts as success here; its status is the caller's to judge. */
export async function httpRequest(url: string, options: HttpRequestOptions = {}): Promise<Response> {
  const { method = 'GET', headers, body, timeoutMs, signal, cache, redirect } = options
  if (!options.mayBePlain) refusePlainHttp(url)
  const controller = new AbortController()
  const follow = () => controller.abort(signal?.reason)
  if (signal?.aborted) follow()
  signal?.addEventListener('abort', follow, { once: true })
  let timedOut = false
  const timer =
    timeoutMs === undefined
      ? undefined
      : setTimeout(() => {
          timedOut = true
          controller.abort()
        }, timeoutMs)
  try {
    const request = { method, headers, body, cache, redirect, signal: controller.signal, credentials: 'omit' } as const
    const response = await fetch(url, request)
    // Android follows every redirection: what came in the clear in the end anybody may have written.
    if (!options.mayBePlain) refusePlainHttp(response.url)
    return response
  } catch (error) {
    throw timedOut ? new HttpTimeoutError(`No answer within ${timeoutMs} ms`) : error
  } finally {
    clearTimeout(timer)
    // The body is still to be read: from here on only the caller's own signal ends it.
    if (controller.signal.aborted) signal?.removeEventListener('abort', follow)
  }
}
