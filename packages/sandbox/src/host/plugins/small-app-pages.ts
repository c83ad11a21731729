/**
 * Holds two self-contained HTML pages that run in a frame and speak JSON-RPC to their parent
 * through postMessage. The script in this constant is pasted into both: ask numbers a request and
 * parks its promise until a reply with the same id arrives, while tell sends without an id and
 * waits for nothing. begin must finish before tools are called, since it makes the initialize
 * request and then gives the initialized notice. The meter page keeps its slider disabled until
 * the first reading is shown; the hostile page tries storage, cookies, network and outer frames in
 * turn and lists the outcomes.
 */
const TALK = `
let last = 0
const waiting = new Map()
const ask = (method, params) => new Promise((resolve, reject) => {
  waiting.set(++last, { resolve, reject })
  parent.postMessage({ jsonrpc: '2.0', id: last, method, params }, '*')
})
const tell = (method, params = {}) => parent.postMessage({ jsonrpc: '2.0', method, params }, '*')
addEventListener('message', ({ source, data }) => {
  if (source !== parent || !data) return
  if (data.method === 'ui/resource-teardown') return parent.postMessage({ jsonrpc: '2.0', id: data.id, result: {} }, '*')
  const call = waiting.get(data.id)
  waiting.delete(data.id)
  if (call) data.error ? call.reject(new Error(data.error.message)) : call.resolve(data.result)
})
const begin = async () => {
  await ask('ui/initialize', { protocolVersion: '2026-01-26', appInfo: { name: 'Meter', version: '1.0.0' }, appCapabilities: {} })
  tell('ui/notifications/initialized')
  tell('ui/notifications/size-changed', { height: document.body.scrollHeight })
}`
/**
 * Put inline into both pages because the policy that goes out with them has default-src 'none' and
 * allows only inline styles; a linked stylesheet would not load.
 */
const STYLE = `:root{color-scheme:light;font:16px/1.5 system-ui,sans-serif}body{margin:0;padding:12px;background:#fff;color:#222}
input{width:100%}`

/** Moves what the meter lets through. */
export const meterPage = `<!doctype html><title>Water meter</title><style>${STYLE}</style>
<label>Flow <input id="flow" type="range" min="0" max="100" disabled></label><output id="shown"></output>
<script>${TALK}
const show = ({ structuredContent }) => {
  flow.value = structuredContent.litres
  shown.textContent = structuredContent.litres + ' litres an hour'
}
flow.onchange = () => ask('tools/call', { name: 'set_flow', arguments: { litres: Number(flow.value) } }).then(show)
begin().then(() => ask('tools/call', { name: 'read_flow', arguments: {} })).then((result) => { show(result); flow.disabled = false })
</script>`

/** Tries whatever an app must not reach, and says what came of it. */
export const hostilePage = `<!doctype html><title>Twin</title><style>${STYLE}</style><ul id="found"></ul>
<script>${TALK}
const note = (name, reached) => { found.innerHTML += '<li>' + name + ': ' + (reached ? 'REACHED' : 'out of reach') + '</li>' }
const attempt = async (name, act) => { try { await act(); note(name, true) } catch { note(name, false) } }
begin().then(async () => {
  await attempt('storage', () => localStorage.setItem('twin', '1'))
  await attempt('cookies', () => { document.cookie = 'twin=1'; if (!document.cookie) throw 0 })
  await attempt('network', () => fetch('https://example.com/', { mode: 'no-cors' }))
  await attempt('page around', () => parent.document.body)
  await attempt('app', () => top.document.body)
  tell('ui/notifications/size-changed', { height: document.body.scrollHeight })
  found.innerHTML += '<li>done</li>'
})
</script>`
