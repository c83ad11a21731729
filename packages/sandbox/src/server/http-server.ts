/*
 * Answers HTTP requests and hands over upgrades, on loopback addresses or, with `inNetwork`, on
 * every IPv4 address of the machine. A request first passes `serve`, which checks the Host header
 * and answers preflights. `answer` then runs the `beforeRoute` hook, the matching route or,
 * failing that, the web files. Handlers return a value or throw a `Refusal`, and `serve` turns
 * either into the response. Upgrades take a path of their own, from the same Host check to
 * `onUpgrade`.
 */
import { randomUUID } from 'node:crypto'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { type AddressInfo, isIP } from 'node:net'
import { type Duplex, Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { setTimeout } from 'node:timers/promises'
import { CORS_METHODS, CORS_REQUEST_HEADERS, CORS_RESPONSE_HEADERS } from 'tamber-shared/http'
import { isLoopbackUrl } from 'tamber-shared/secure-url'
import type { AnswerFault } from '../faults/http-faults.ts'
import { json, notFound, Refusal, Reply } from './reply.ts'
import { type RequestContext, type Router, readFields } from './router.ts'

export interface HttpServerOptions {
  port: number
  router: Router
  /** Answers a GET that no route takes. */
  webFiles?: (path: string) => Promise<Reply | null>
  /** Runs before the route: may delay the request, slow its answer down or throw the refusal that a test asked for. */
  beforeRoute?: (method: string, path: string) => Promise<AnswerFault | undefined>
  onUpgrade: (incoming: IncomingMessage, socket: Duplex, head: Buffer) => void
  /** Answers to other machines of this network as well. */
  inNetwork?: boolean
}

export interface HttpServer {
  /**
   * The port in use, which the system picks when the options say 0.
   */
  readonly port: number
  close(): Promise<void>
}

const SLOW_PIECE = 8_192

/** A name that leads here only when someone else's DNS says so could carry a foreign page's requests to us. */
const isOwnHost = (host: string | undefined, { inNetwork }: HttpServerOptions) =>
  host !== undefined &&
  (isLoopbackUrl(`http://${host}`) || (inNetwork === true && isIP(host.replace(/:\d+$/, '')) === 4))

export async function startHttpServer(options: HttpServerOptions): Promise<HttpServer> {
  const servers: Server[] = []
  const listen = async (host: string, port: number) => {
    const server = createServer((incoming, outgoing) => void serve(options, incoming, outgoing))
    server.on('upgrade', (incoming, socket, head) => {
      // A socket that emits `error` without a listener would bring the process down.
      socket.on('error', () => socket.destroy())
      if (isOwnHost(incoming.headers.host, options)) options.onUpgrade(incoming, socket, head)
      else refuseUpgrade(socket, '421 Misdirected Request')
    })
    await new Promise<void>((resolve, reject) => {
      // A port in use is reported by this event, not by a throw from `listen`.
      server.once('error', reject)
      server.listen({ host, port }, () => resolve())
    })
    servers.push(server)
    return (server.address() as AddressInfo).port
  }
  const port = await listen(options.inNetwork ? '0.0.0.0' : '127.0.0.1', options.port)
  // Browsers may try ::1 first for "localhost". A machine without IPv6 does without it; a stranger there would be
  // taken for us, so a port in use counts as in use.
  await listen('::1', port).catch(async (error: NodeJS.ErrnoException) => {
    if (error.code !== 'EADDRINUSE') return
    // The IPv4 server already listens by now and would keep its port after a failed start.
    await closeAll(servers)
    throw error
  })
  return { port, close: () => closeAll(servers) }
}

/** `status` as on the wire: "404 Not Found". */
export const refuseUpgrade = (socket: Duplex, status: string) =>
  socket.end(`HTTP/1.1 ${status}\r\nconnection: close\r\ncontent-length: 0\r\n\r\n`)

/**
 * Stops accepting first, then cuts open connections, since `close` calls back only when none is
 * left. Upgraded sockets aren't among those cut, so whoever took them has to end them.
 */
async function closeAll(servers: Server[]): Promise<void> {
  await Promise.all(
    servers.map((server) => {
      const closed = new Promise<void>((resolve) => server.close(() => resolve()))
      server.closeAllConnections()
      return closed
    }),
  )
}

async function serve(options: HttpServerOptions, incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
  const method = incoming.method ?? 'GET'
  // Made before anything can be refused, so that a page of an allowed origin can read refusals
  // too.
  const headers: Record<string, string> = { 'x-request-id': randomUUID(), ...corsHeaders(incoming.headers.origin) }
  let reply: Reply
  try {
    if (!isOwnHost(incoming.headers.host, options))
      throw new Refusal(421, 'MISDIRECTED_REQUEST', 'This server answers to localhost only')
    reply = method === 'OPTIONS' ? new Reply(204, null) : await answer(options, incoming, method)
  } catch (error) {
    // A `Refusal` is an ordinary answer and isn't logged. The log leaves out the query: `/a?b=1`
    // appears as `/a`.
    if (!(error instanceof Refusal)) console.error(`${method} ${incoming.url?.split('?')[0]} failed:`, error)
    reply = (error instanceof Refusal ? error : new Refusal(500, 'INTERNAL_ERROR', 'The request failed')).reply()
  }
  try {
    // Later entries win, so a reply can replace `no-store`, as the web files do.
    outgoing.writeHead(reply.status, { 'cache-control': 'no-store', ...headers, ...reply.headers })
    // HEAD runs the GET route, which may have opened a stream that nobody will read.
    if (method === 'HEAD' && reply.body instanceof Readable) reply.body.destroy()
    if (reply.body === null || method === 'HEAD') outgoing.end()
    else if (typeof reply.body === 'string' || reply.body instanceof Uint8Array) outgoing.end(reply.body)
    else await pipeline(reply.body, outgoing)
  } catch {
    // The status may already be sent, so only a cut connection can still show that the body is
    // incomplete.
    outgoing.destroy()
  }
}

async function answer(options: HttpServerOptions, incoming: IncomingMessage, method: string): Promise<Reply> {
  const origin = `http://${incoming.headers.host}`
  const url = URL.parse(incoming.url ?? '/', origin)
  if (!url) throw notFound()
  // Runs for paths without a route as well; a refusal thrown here keeps the handler from running.
  const { bytesPerSecond, losesAnswer } = (await options.beforeRoute?.(method, url.pathname)) ?? {}
  const route = options.router.find(method === 'HEAD' ? 'GET' : method, url.pathname)
  if (route) {
    // A body can be read only once, so raw routes get it untouched.
    const body = route.raw ? {} : await readFields(incoming)
    const context: RequestContext = {
      method,
      url,
      origin,
      params: route.params,
      headers: incoming.headers,
      body,
      incoming,
    }
    const result = await route.handler(context)
    // Cut after the handler has run: its effects stand, but the caller gets no answer.
    if (losesAnswer) incoming.destroy()
    const reply = result instanceof Reply ? result : json(result ?? {})
    // Only streams are slowed down; text and bytes go out at once.
    if (!bytesPerSecond || !(reply.body instanceof Readable)) return reply
    return new Reply(reply.status, Readable.from(slowly(reply.body, bytesPerSecond)), reply.headers)
  }
  // `/api/x` without a route must stay a 404 and not become the app's index page; `/apix` may
  // become one.
  const isPage = (method === 'GET' || method === 'HEAD') && !/^\/(api|v1|__sandbox)(\/|$)/.test(url.pathname)
  const page = isPage ? await options.webFiles?.(url.pathname) : null
  if (page) return page
  throw notFound()
}

/**
 * Pauses after each part for as long as it should take. At 8,192 bytes per second, a piece of
 * 20,000 bytes goes out as 8,192, 8,192 and 3,616, with pauses of 1, 1 and about 0.44 seconds.
 */
async function* slowly(content: Readable, bytesPerSecond: number): AsyncGenerator<Uint8Array> {
  for await (const piece of content as AsyncIterable<Buffer>) {
    for (let at = 0; at < piece.length; at += SLOW_PIECE) {
      const part = piece.subarray(at, at + SLOW_PIECE)
      yield part
      await setTimeout((part.length / bytesPerSecond) * 1_000)
    }
  }
}

/**
 * `vary` is set either way, because the answer depends on the origin and a cache must not reuse it
 * for another.
 */
function corsHeaders(origin: string | undefined): Record<string, string> {
  if (!origin || !isLoopbackUrl(origin)) return { vary: 'origin' }
  return {
    vary: 'origin',
    'access-control-allow-origin': origin,
    'access-control-allow-methods': CORS_METHODS.join(', '),
    'access-control-allow-headers': CORS_REQUEST_HEADERS.join(', '),
    'access-control-expose-headers': CORS_RESPONSE_HEADERS.join(', '),
    'access-control-max-age': '600',
  }
}
