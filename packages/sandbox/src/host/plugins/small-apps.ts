/*
 * Plays the computer's side of small apps that run in a view on a phone. A stored kind decides
 * which page an open request gets, and each open makes a view of its own with a queue of numbered
 * events. Messages from the page go in through the message op, which returns null; the replies are
 * queued and leave through a long poll. The views live in memory for one channel group, while the
 * flow and the kinds are in the desktop's store, so every view reads and sets the same flow.
 */
import { randomUUID } from 'node:crypto'
import type { Timer } from 'tamber-shared/clock'
import type { OpenRecord } from 'tamber-shared/records'
import { fields, text, wholeNumber } from '../channels/arguments.ts'
import { type ChannelGroup, serve } from '../channels/channel.ts'
import type { Desktop } from '../desktop.ts'
import { invalidRequest, unknownId } from '../refusal.ts'
import { hostilePage, meterPage } from './small-app-pages.ts'

const FLOW = 'meter flow'
const PATIENCE_MS = 5_000

interface View {
  generation: number
  isInitialized: boolean
  seq: number
  events: OpenRecord[]
  wake: () => void
}

/** Which page stands behind a message of a task. */
const nameOf = (sessionId: string, clientId: string) => `small app ${sessionId} ${clientId}`
/**
 * The returned id has to travel with the message: open looks the kind up by session and client id
 * together, so the id is unknown under another session.
 */
export function addSmallApp({ store }: Desktop, sessionId: string, kind: 'meter' | 'hostile'): string {
  const clientId = randomUUID()
  store.setValue(nameOf(sessionId, clientId), kind)
  return clientId
}
export const flowOf = ({ store }: Desktop): number => store.value(FLOW, 40)

/** The computer's end of small apps: it answers their pages and does what they ask. */
export const smallAppChannels: ChannelGroup = (desktop) => {
  const { store, options } = desktop
  const views = new Map<string, View>()

  // The number rises before the push, so the first event is 1 and a poll with after 0 gets
  // everything. The wake comes last, when the event is already there to be read.
  const tell = (view: View, event: OpenRecord) => {
    view.seq += 1
    view.events.push({ seq: view.seq, generation: view.generation, ...event })
    view.wake()
  }
  function call(params: OpenRecord): OpenRecord {
    const { name, arguments: given } = params
    // Both tools share the result below, which is read from the store after the write, so the page
    // shows the kept value and not its own wish.
    if (name === 'set_flow') store.setValue(FLOW, wholeNumber(fields(given).litres, 'litres', 0, 100))
    else if (name !== 'read_flow') throw invalidRequest('The meter has no such tool')
    return {
      content: [{ type: 'text', text: `${flowOf(desktop)} litres` }],
      structuredContent: { litres: flowOf(desktop) },
    }
  }
  function answer(view: View, message: OpenRecord): void {
    const { id, method } = message
    if (method === 'ui/initialize') {
      // Initialize after a finished handshake starts a new generation, say from 0 to 1, and its
      // reply already carries the new number. A repeat before the initialized notice keeps the
      // number.
      if (view.isInitialized) view.generation += 1
      view.isInitialized = false
    }
    if (method === 'ui/notifications/initialized') view.isInitialized = true
    // Notices have no id and replies have no method; neither may be answered.
    if (id === undefined || method === undefined) return
    const reply = (result: OpenRecord) => tell(view, { message: { jsonrpc: '2.0', id, ...result } })
    try {
      if (method === 'ui/initialize')
        reply({ result: { protocolVersion: '2026-01-26', hostInfo: { name: options.name, version: '1.0.0' } } })
      else if (method === 'tools/call') reply({ result: call(fields(message.params)) })
      else if (method === 'ui/open-link') {
        tell(view, { openLink: { id: randomUUID(), url: fields(message.params).url } })
        reply({ result: {} })
      } else reply({ error: { code: -32601, message: 'Unknown method' } })
    } catch (error) {
      // Whatever the argument checks or the tool throw goes back under the request's id, so the
      // page's promise rejects instead of waiting forever.
      reply({ error: { code: -32602, message: (error as Error).message } })
    }
  }
  async function poll(view: View, after: number): Promise<OpenRecord[]> {
    // The after number doubles as an acknowledgement: with events 1 to 3 and after 2, the first
    // two are dropped and 3 is returned, again and again until a poll names 3.
    view.events = view.events.filter(({ seq }) => Number(seq) > after)
    if (view.events.length > 0) return view.events
    let timer: Timer | null = null
    await new Promise<void>((resolve) => {
      view.wake = resolve
      timer = options.clock.setTimeout(resolve, PATIENCE_MS)
    })
    options.clock.clearTimeout(timer)
    return view.events
  }

  return [
    serve<unknown[], unknown>('tamber:mcp-apps:v1', ([session, value]) => {
      const request = fields(value)
      const { op } = request
      if (op === 'open') {
        const kind = store.value<string | null>(
          nameOf(text(session, 'session'), text(request.clientId, 'clientId')),
          null,
        )
        if (!kind) throw unknownId('app')
        const viewId = randomUUID()
        views.set(viewId, { generation: 0, isInitialized: false, seq: 0, events: [], wake: () => undefined })
        const csp = "default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'"
        return { viewId, transport: 'relay', html: kind === 'hostile' ? hostilePage : meterPage, csp }
      }
      if (op === 'cancel-open') return null
      const view = views.get(text(request.viewId, 'viewId'))
      if (!view) throw unknownId('view')
      if (op === 'poll') return poll(view, wholeNumber(request.after, 'after', 0, Number.MAX_SAFE_INTEGER))
      if (op === 'message') answer(view, fields(request.message))
      if (op === 'authorize-link') return { authorized: true, validForMs: 30_000 }
      if (op === 'teardown') {
        views.delete(String(request.viewId))
        // Lets a waiting poll return at once instead of sitting out its patience.
        view.wake()
      }
      return null
    }),
  ]
}
