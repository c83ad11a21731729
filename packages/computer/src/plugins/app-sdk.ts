/** The program that the phone puts before the scripts of every small app: it speaks for the page with its computer. */
export const APP_SDK = `{
  let last = 0
  const waiting = new Map()
  const send = (message) => parent.postMessage({ jsonrpc: '2.0', ...message }, '*')
  const tell = (method, params = {}) => send({ method, params })
  const ask = (method, params = {}) => new Promise((resolve, reject) => {
    waiting.set(++last, { resolve, reject })
    send({ id: last, method, params })
  })
  addEventListener('message', ({ source, data }) => {
    if (source !== parent || !data) return
    if (data.method === 'ui/resource-teardown') return send({ id: data.id, result: {} })
    const call = waiting.get(data.id)
    waiting.delete(data.id)
    if (call) data.error ? call.reject(new Error(data.error.message)) : call.resolve(data.result)
  })
  const fit = () => tell('ui/notifications/size-changed', { height: document.body.scrollHeight })
  window.hostApp = {
    async begin(name) {
      const appInfo = { name, version: '1.0.0' }
      await ask('ui/initialize', { protocolVersion: '2026-01-26', appInfo, appCapabilities: {} })
      tell('ui/notifications/initialized')
      fit()
    },
    fit,
    useTool: (name, given = {}) => ask('tools/call', { name, arguments: given }),
    openLink: (url) => ask('ui/open-link', { url }),
  }
}`
