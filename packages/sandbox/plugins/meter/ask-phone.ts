import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { PageQuestion, PluginComputer } from 'computer/plugins/program'

const NAME = 'Water meter'
const PICTURE =
  'iVBORw0KGgoAAAANSUhEUgAAAAgAAAAICAIAAABLbSncAAAAFUlEQVR4nGNkYPjPgA0wYRUdtBIAO/8BDxvI5RQAAAAASUVORK5CYII='
const PAGE = `<!doctype html><title>Pump</title><h1>Pump</h1><p id="state">…</p><img src="/dial.png" alt="Dial" width="64">
<script type="module" src="/pump.js?speed=fast"></script>`
const FILES: Record<string, [type: string, content: string | Buffer]> = {
  '/': ['text/html', PAGE],
  '/dial.png': ['image/png', Buffer.from(PICTURE, 'base64')],
  '/pump.js': [
    'text/javascript',
    `import { words } from './words.js'\ndocument.getElementById('state').textContent = words`,
  ],
  '/words.js': ['text/javascript', `export const words = 'The pump runs.'`],
}

let address: Promise<string> | null = null
/** The pump has a page of its own, which only its computer can reach. */
const servePump = () =>
  new Promise<string>((resolve) => {
    const server = createServer(({ url = '/' }, response) => {
      const [type, content] = FILES[new URL(url, 'http://pump').pathname] ?? []
      response.writeHead(type ? 200 : 404, { 'content-type': type ?? 'text/plain' }).end(content ?? 'Not there')
    })
    server.listen(0, '127.0.0.1', () => resolve(`http://localhost:${(server.address() as AddressInfo).port}/`))
  })

async function questionOf(computer: PluginComputer, about: string): Promise<PageQuestion> {
  const intent = (more: object): PageQuestion => ({ kind: 'intent', intent: { wispName: NAME, ...more } })
  if (about === 'folder') return { kind: 'directory', wispName: NAME, purpose: 'Readings are kept there.' }
  if (about === 'model') return { kind: 'model-picker' }
  if (about === 'schedule')
    return intent({ kind: 'schedule', name: 'Read the meter', prompt: 'Read the water meter.', time: '07:30' })
  if (about === 'picture') {
    const kept = await computer.keepPicture(PICTURE, 'png')
    return intent({ kind: 'media', mediaKind: 'image', path: kept.replace('zephyn-media://blobs', '/media') })
  }
  if (about === 'website') return intent({ kind: 'preview', url: 'https://example.com/meters' })
  address ??= servePump()
  return intent({ kind: 'preview', url: await address })
}

/** Asks whoever has the page open; the page hears of the answer when there is one. */
export async function askPhone(computer: PluginComputer, pageId: string, about: string): Promise<string> {
  const question = await questionOf(computer, about)
  void computer.ask(pageId, question).then((answer) => {
    const said = typeof answer === 'object' && answer ? String((answer as { model?: unknown }).model) : answer
    computer.send('answer', typeof said === 'string' ? `Chosen: ${said}` : 'Back from there')
  })
  return 'Asked'
}
