import { randomBytes, randomUUID } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import type { Clock } from 'tamber-shared/clock'
import { SOCKET_AUTH_REFUSED, SOCKET_AUTH_TIMEOUT_MS } from 'tamber-shared/socket-auth'
import { type WebSocket, WebSocketServer } from 'ws'
import type { Identity } from '../cloud/identity.ts'
import { createTickets } from '../cloud/tickets.ts'
import { invalidParams, Refusal } from '../server/reply.ts'
import type { Routes } from '../server/router.ts'
import { createListener } from './listener.ts'
import { SAMPLE_RATE } from './word-tones.ts'

export const VOICE_SOCKET_PATH = '/api/voice/ws'
const TICKET_MS = 60_000
const ITEM = 'conversation.item.input_audio_transcription.'

/** What goes wrong with the voice service on request. */
export interface VoiceTrouble {
  /** It accepts a connection only after so long. */
  readyAfterMs?: number
  /** It takes connections and never says a word. */
  isSilent?: boolean
  /** All connections end now, and none is taken for so long. */
  awayMs?: number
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
}

/** Writes down what is said, in the protocol of the real service. */
export function createVoiceService(identity: Identity, clock: Clock) {
  const server = new WebSocketServer({ noServer: true, maxPayload: 4 * 1024 * 1024, perMessageDeflate: false })
  const tickets = createTickets<string>(clock, TICKET_MS)
  let trouble: VoiceTrouble = {}
  let awayUntil = 0
  let connections = 0
  let heardMs = 0
  const written: string[] = []
  const isAway = () => awayUntil > clock.monotonic()

  const routes: Routes = {
    'POST /api/voice/sessions': ({ headers, body, origin }) => {
      if (isAway()) throw new Refusal(503, 'UNAVAILABLE', 'The voice service is away')
      const { account } = identity.authenticate(headers.authorization)
      if (body.mode !== 'dictation') throw invalidParams('"mode" must be "dictation"')
      if (body.asrProvider !== 'tencent-realtime-asr') throw invalidParams('"asrProvider" is not known')
      return {
        sessionId: randomUUID(),
        ticket: tickets.issue(account.id, randomBytes(32).toString('base64url')),
        asr: {
          provider: body.asrProvider,
          websocketUrl: `${origin.replace(/^http/, 'ws')}${VOICE_SOCKET_PATH}`,
          protocolProfile: 'quenmar-transcription-v1',
          sampleRate: SAMPLE_RATE,
          model: '16k_zh_en_2.0',
        },
        refiner: { enabled: false },
      }
    },
  }

  /** A ticket opens one socket. */
  const admits = (authorization: unknown): boolean =>
    typeof authorization === 'string' && tickets.take(authorization.replace(/^Bearer /, '')) !== null

  function serve(socket: WebSocket): void {
    connections += 1
    const say = (type: string, fields: object = {}) => {
      if (socket.readyState === socket.OPEN) socket.send(JSON.stringify({ type, ...fields }))
    }
    let itemId = randomUUID()
    let sentences = 0
    // A language with blanks: each later sentence begins with one.
    const spaced = (text: string) => (sentences > 0 && text ? ` ${text}` : text)
    const listener = createListener({
      onText: (text) => say(`${ITEM}text`, { item_id: itemId, text: spaced(text), stash: '' }),
      onSentence(text) {
        say('input_audio_buffer.committed', { item_id: itemId })
        say(`${ITEM}completed`, { item_id: itemId, transcript: spaced(text) })
        itemId = randomUUID()
        if (text) written.push(text)
        if (text) sentences += 1
      },
    })
    let isReady = false
    socket.on('message', (data) => {
      const message = readMessage(data.toString())
      if (trouble.isSilent || !message) return
      if (message.type === 'session.update') {
        clock.setTimeout(() => {
          isReady = true
          say('session.updated')
        }, trouble.readyAfterMs ?? 0)
      } else if (!isReady) say('error', { error: { message: 'The session is not ready' } })
      else if (message.type === 'input_audio_buffer.append') {
        const bytes = Buffer.from(String(message.audio), 'base64')
        heardMs += (bytes.length / 2 / SAMPLE_RATE) * 1_000
        listener.hear(bytes)
      } else if (message.type === 'session.finish') {
        listener.end()
        say('session.finished')
      }
    })
  }

  return {
    routes,
    upgrade(incoming: IncomingMessage, raw: Duplex, head: Buffer): void {
      if (isAway()) {
        raw.destroy()
        return
      }
      const { authorization } = incoming.headers
      server.handleUpgrade(incoming, raw, head, (socket) => {
        socket.on('error', () => socket.terminate())
        const refuse = () => socket.close(SOCKET_AUTH_REFUSED.code, SOCKET_AUTH_REFUSED.reason)
        if (authorization !== undefined) {
          if (admits(authorization)) serve(socket)
          else refuse()
          return
        }
        // A browser sets no headers; it says the same with its first frame.
        const timer = setTimeout(refuse, SOCKET_AUTH_TIMEOUT_MS)
        socket.once('close', () => clearTimeout(timer))
        socket.once('message', (data) => {
          clearTimeout(timer)
          const frame = readMessage(data.toString())
          if (frame?.type === 'auth' && admits(frame.authorization)) serve(socket)
          else refuse()
        })
      })
    },
    /** Without a trouble all is well again. */
    setTrouble(next: VoiceTrouble): void {
      trouble = next
      awayUntil = next.awayMs ? clock.monotonic() + next.awayMs : 0
      if (next.awayMs) for (const socket of server.clients) socket.terminate()
    },
    report(): VoiceReport {
      const report = {
        open: server.clients.size,
        connections,
        heardMs: Math.round(heardMs),
        written: written.join(' '),
      }
      return report
    },
    close(): void {
      for (const socket of server.clients) socket.terminate()
      server.close()
    },
  }
}

function readMessage(text: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text)
    return typeof value === 'object' ? (value as Record<string, unknown> | null) : null
  } catch {
    return null
  }
}
