import type { Timer } from 'tamber-shared/clock'
import { asRecord, readFitting } from 'tamber-shared/read-record'
import type { OpenRecord } from 'tamber-shared/records'
import { fields, text, wholeNumber } from '../channels/arguments.ts'
import { type ChannelGroup, serve } from '../channels/channel.ts'
import type { Desktop } from '../desktop.ts'
import { unknownId } from '../refusal.ts'
import { utf8Text } from '../utf8-text.ts'
import { APP_SDK } from './app-sdk.ts'

const PATIENCE_MS = 5_000
const CSP = "default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'"

/** A page of a plugin that stands in a conversation. */
interface SmallApp {
  instanceKey: string
  file: string
}
interface View extends SmallApp {
  generation: number
  isInitialized: boolean
  seq: number
  events: OpenRecord[]
  wake: () => void
}

const nameOf = (sessionId: string, clientId: string) => `small app ${sessionId} ${clientId}`

/** Puts the plugin's own page into a task; resolves to what its message carries. */
export async function addSmallApp({ store, plugins }: Desktop, sessionId: string, instanceKey: string, tool: string) {
  const manifest = plugins.manifestOf(instanceKey)
  const ui = asRecord(asRecord(manifest.mcpApps)?.ui)
  const [resource] = readFitting(ui?.resources, asRecord)
  if (!resource) throw unknownId('app')
  const clientId = globalThis.crypto.randomUUID()
  store.setValue(nameOf(sessionId, clientId), { instanceKey, file: resource.file })
  const answer = await plugins.call(instanceKey, 'tool', tool, {}, null)
  const mcpApp = {
    ...{
      version: 1,
      serverId: instanceKey,
      serverRevision: manifest.version,
      resourceUri: resource.uri,
      arguments: {},
    },
    tool: { name: tool, title: manifest.name, inputSchema: { type: 'object' } },
    result: { content: [{ type: 'text', text: answer.text }] },
  }
  return { clientId, content: { mcpApp } }
}

/** The computer's end of small apps: it answers their pages and has their plugins do what they ask. */
export const smallAppChannels: ChannelGroup = ({ store, options, plugins }) => {
  const views = new Map<string, View>()

  const tell = (view: View, event: OpenRecord) => {
    view.seq += 1
    view.events.push({ seq: view.seq, generation: view.generation, ...event })
    view.wake()
  }
  async function call({ instanceKey }: View, { name, arguments: given }: OpenRecord): Promise<OpenRecord> {
    const answer = await plugins.call(instanceKey, 'tool', text(name, 'name'), fields(given ?? {}), null)
    return { content: [{ type: 'text', text: answer.text }], structuredContent: answer.structured }
  }
  async function answer(view: View, message: OpenRecord): Promise<void> {
    const { id, method } = message
    if (method === 'ui/initialize') {
      if (view.isInitialized) view.generation += 1
      view.isInitialized = false
    }
    if (method === 'ui/notifications/initialized') view.isInitialized = true
    if (id === undefined || method === undefined) return
    const reply = (result: OpenRecord) => tell(view, { message: { jsonrpc: '2.0', id, ...result } })
    try {
      if (method === 'ui/initialize')
        reply({ result: { protocolVersion: '2026-01-26', hostInfo: { name: options.name, version: '1.0.0' } } })
      else if (method === 'tools/call') reply({ result: await call(view, fields(message.params)) })
      else if (method === 'ui/open-link') {
        tell(view, { openLink: { id: globalThis.crypto.randomUUID(), url: fields(message.params).url } })
        reply({ result: {} })
      } else reply({ error: { code: -32601, message: 'Unknown method' } })
    } catch (error) {
      reply({ error: { code: -32602, message: (error as Error).message } })
    }
  }
  async function poll(view: View, after: number): Promise<OpenRecord[]> {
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
  function open(app: SmallApp): OpenRecord {
    const viewId = globalThis.crypto.randomUUID()
    views.set(viewId, { ...app, generation: 0, isInitialized: false, seq: 0, events: [], wake: () => undefined })
    const html = utf8Text(plugins.file(app.instanceKey, app.file))
    return { viewId, transport: 'relay', html, csp: CSP, sdk: { source: APP_SDK } }
  }

  return [
    serve<unknown[], unknown>('tamber:mcp-apps:v1', async ([session, value]) => {
      const request = fields(value)
      const { op } = request
      if (op === 'open') {
        const name = nameOf(text(session, 'session'), text(request.clientId, 'clientId'))
        const app = store.value<SmallApp | null>(name, null)
        if (!app) throw unknownId('app')
        return open(app)
      }
      if (op === 'open-resource') {
        const { instanceKey, file } = fields(request.source, 'source')
        return open({ instanceKey: text(instanceKey, 'instanceKey'), file: text(file, 'file') })
      }
      if (op === 'cancel-open') return null
      const view = views.get(text(request.viewId, 'viewId'))
      if (!view) throw unknownId('view')
      if (op === 'poll') return poll(view, wholeNumber(request.after, 'after', 0, Number.MAX_SAFE_INTEGER))
      if (op === 'message') await answer(view, fields(request.message))
      if (op === 'authorize-link') return { authorized: true, validForMs: 30_000 }
      if (op === 'teardown') {
        views.delete(String(request.viewId))
        view.wake()
      }
      return null
    }),
  ]
}
