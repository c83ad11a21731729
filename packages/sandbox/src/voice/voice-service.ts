/*
 * Runs the voice service from session to transcript. A signed-in client creates a session and gets
 * a ticket; the ticket opens a socket, and the protocol profile stored with it picks the
 * connection code that serves it. The session id is used apart from that, for a limited number of
 * requests to polish text. Sockets share one `recognition` object, through which they read the
 * current trouble and add to the totals that `report` gives.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import type { Clock } from 'tamber-shared/clock'
import { SOCKET_AUTH_REFUSED } from 'tamber-shared/socket-auth'
import { type WebSocket, WebSocketServer } from 'ws'
import type { Identity } from '../cloud/sign-in/identity.ts'
import { createTickets } from '../cloud/sign-in/tickets.ts'
import { invalidParams, notFound, Refusal } from '../server/reply.ts'
import type { RequestContext, Routes } from '../server/router.ts'
import { awaitSignIn } from '../server/sign-in-sockets.ts'
import { type RealtimeProfile, serveRealtime } from './realtime-connection.ts'
import type { Recognition, VoiceTrouble } from './recognition.ts'
import { countRequest, refine } from './refiner.ts'
import { serveVolcengine } from './volcengine-connection.ts'
import { SAMPLE_RATE } from './word-tones.ts'

export const VOICE_SOCKET_PATH = '/api/voice/ws'
const TICKET_MS = 60_000
/**
 * Told to the client as `maxRefineRequests` and enforced by `countRequest`: the third request of a
 * session is turned away.
 */
const REFINEMENTS_PER_SESSION = 2

/** The first is the one that phones ask for; the others speak the protocols of further services. */
const PROVIDERS: Record<string, { model: string; protocolProfile: RealtimeProfile | 'volcengine-sauc-duration' }> = {
  'tencent-realtime-asr': { model: '16k_zh_en_2.0', protocolProfile: 'quenmar-transcription-v1' },
  'qwen-realtime-asr': { model: 'realtime', protocolProfile: 'qwen-asr-server-vad' },
  'openai-realtime-asr': { model: 'transcribe', protocolProfile: 'openai-transcription-manual' },
  'volcengine-sauc': { model: 'bigmodel', protocolProfile: 'volcengine-sauc-duration' },
}

export interface VoiceReport {
  /** Open connections. */
  open: number
  /** Connections since the start. */
  connections: number
  /** How much sound has arrived since the start. */
  heardMs: number
  /** All that it has written down: a busy machine's microphone may have lost a word before that. */
  written: string
  /** How often a text was to be polished. */
  refinements: number
}

/** Writes down what is said, in the protocol of the real service. */
export function createVoiceService(identity: Identity, clock: Clock) {
  // Does not listen by itself: connections come in through `upgrade` below. One message may hold
  // up to 4 MiB.
  const server = new WebSocketServer({ noServer: true, maxPayload: 4 * 1024 * 1024, perMessageDeflate: false })
  const tickets = createTickets<string>(clock, TICKET_MS)
  const sessions = createTickets<{ accountId: string; refinements: number }>(clock)
  let trouble: VoiceTrouble = {}
  let awayUntil = 0
  let connections = 0
  let heardBytes = 0
  let refinements = 0
  const written: string[] = []
  // Measured on the monotonic clock, so that setting the time of day neither shortens nor prolongs
  // the absence.
  const isAway = () => awayUntil > clock.monotonic()
  const recognition: Recognition = {
    clock,
    // A function and not the value, because `trouble` is replaced as a whole; open connections
    // would otherwise keep the old one.
    trouble: () => trouble,
    takeFailure() {
      const { failsNextSentence = false } = trouble
      // Clears the flag in a copy, which leaves the object given to `setTrouble` untouched. The
      // flag is shared, so whichever connection finishes a sentence first takes the failure.
      trouble = { ...trouble, failsNextSentence: false }
      return failsNextSentence
    },
    noteHeard(bytes) {
      heardBytes += bytes
    },
    noteWritten: (sentence) => written.push(sentence),
  }

  function sessionOf({ headers, params }: RequestContext) {
    const { account } = identity.authenticate(headers.authorization)
    const session = sessions.find(params.id)
    // Somebody else's session gets the same answer as one that does not exist, so the reply does
    // not give away which ids are in use.
    if (session?.accountId !== account.id) throw notFound('There is no such session')
    return session
  }

  const routes: Routes = {
    'POST /api/voice/sessions': ({ headers, body, origin }) => {
      if (isAway()) throw new Refusal(503, 'UNAVAILABLE', 'The voice service is away')
      const { account } = identity.authenticate(headers.authorization)
      if (body.mode !== 'dictation') throw invalidParams('"mode" must be "dictation"')
      const provider = PROVIDERS[String(body.asrProvider)]
      if (!provider) throw invalidParams('"asrProvider" is not known')
      const enabled = body.refinerProvider === 'auto'
      // Only the leading `http` of the origin is replaced, so `https` turns into `wss`.
      // `maxRefineRequests` is left out when the refiner is off.
      return {
        sessionId: sessions.issue({ accountId: account.id, refinements: 0 }, randomUUID()),
        ticket: tickets.issue(provider.protocolProfile, randomBytes(32).toString('base64url')),
        asr: {
          provider: body.asrProvider,
          websocketUrl: `${origin.replace(/^http/, 'ws')}${VOICE_SOCKET_PATH}`,
          sampleRate: SAMPLE_RATE,
          ...provider,
        },
        refiner: { enabled, ...(enabled && { maxRefineRequests: REFINEMENTS_PER_SESSION }) },
      }
    },
    'POST /api/voice/sessions/:id/refine': (request) => {
      // Counted before the work, so a request that `refine` then refuses uses up one of the two as
      // well. One over the limit throws here and does not reach the total below.
      countRequest(sessionOf(request), REFINEMENTS_PER_SESSION)
      refinements += 1
      return refine(request.body, trouble.refiner, clock)
    },
    'POST /api/voice/sessions/:id/refine-warmup': (request) => {
      sessionOf(request)
      return {}
    },
  }

  /** A ticket opens one socket. */
  function admit(socket: WebSocket, authorization: string | undefined): void {
    // The ticket may come with "Bearer " in front or bare. No authorization at all ends like a
    // ticket that is not accepted.
    const profile = authorization === undefined ? null : tickets.take(authorization.replace(/^Bearer /, ''))
    if (profile === null) {
      socket.close(SOCKET_AUTH_REFUSED.code, SOCKET_AUTH_REFUSED.reason)
      return
    }
    // Counts admitted sockets only, whereas `open` in the report also includes those that have yet
    // to sign in.
    connections += 1
    if (profile === 'volcengine-sauc-duration') serveVolcengine(socket, recognition)
    else serveRealtime(socket, profile as RealtimeProfile, recognition)
  }

  return {
    routes,
    upgrade(incoming: IncomingMessage, raw: Duplex, head: Buffer): void {
      if (isAway()) {
        // Drops the line without an HTTP answer, as if nobody were there.
        raw.destroy()
        return
      }
      const { authorization } = incoming.headers
      // The handshake is finished before the ticket is looked at, so that a refusal can reach the
      // client as a close code with a reason.
      server.handleUpgrade(incoming, raw, head, (socket) => {
        // Without a listener, an "error" event would be thrown and could end the whole process,
        // for instance after a frame over the size limit.
        socket.on('error', () => socket.terminate())
        if (authorization !== undefined) {
          admit(socket, authorization)
          return
        }
        // A browser sets no headers; it says the same with its first frame.
        awaitSignIn(socket, (given) => admit(socket, given))
      })
    },
    /** Without a trouble all is well again. */
    setTrouble(next: VoiceTrouble): void {
      trouble = next
      // Each call starts afresh: leaving out `awayMs`, or giving 0, ends an absence that is still
      // running.
      awayUntil = next.awayMs ? clock.monotonic() + next.awayMs : 0
      if (next.awayMs) for (const socket of server.clients) socket.terminate()
    },
    report(): VoiceReport {
      // Two bytes make a sample, so 32,000 bytes at 16,000 samples a second are 1,000 ms.
      const heardMs = Math.round((heardBytes / 2 / SAMPLE_RATE) * 1_000)
      return { open: server.clients.size, connections, heardMs, written: written.join(' '), refinements }
    },
    close(): void {
      // `terminate` cuts the connection without a closing handshake, so a client that no longer
      // answers cannot hold this up.
      for (const socket of server.clients) socket.terminate()
      server.close()
    },
  }
}
