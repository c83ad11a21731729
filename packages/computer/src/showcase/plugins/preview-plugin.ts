/*
 * Shows a card with two buttons and answers the local pages that they open. Pressing a button
 * sends an intent with a localhost address to the page that asked, and readDemoPage later turns
 * such an address into HTML without a server. The item ids tie the parts together: they are the
 * action ids of the buttons and also the folder names in the addresses.
 */
import { utf8Bytes } from 'tamber-shared/base64url'
import type { BeginPlugin } from '../../plugins/program.ts'

export const PREVIEW_FIXTURE_PLUGIN = 'qa-card-preview'
const ORIGIN = 'http://localhost:1234'

const items = [
  { id: 'editor', label: 'Local editor', disabled: false },
  { id: 'canvas', label: 'Local canvas', disabled: false },
]
/** A card whose buttons each open a page that only its computer can reach. */
export const PREVIEW_CARD = {
  ...{ sessionId: 'qa-preview', callId: 'qa-preview-card' },
  data: { pluginId: PREVIEW_FIXTURE_PLUGIN, revision: '1', items },
}

export const beginPreviewPlugin: BeginPlugin = (computer) => ({
  card: () => [
    { id: 'text', primitive: 'markdown', fallbackMarkdown: 'Preview QA · Synthetic Host' },
    { id: 'actions', primitive: 'plugin-card-actions', fallbackMarkdown: '', data: PREVIEW_CARD.data },
  ],
  act(_cardId, actionId, _input, pageId) {
    // Checked before the id is put into an address, so only 'editor' and 'canvas' can become a
    // path.
    if (!items.some(({ id }) => id === actionId)) throw new Error('UNKNOWN_QA_ACTION')
    const intent = { wispName: 'Preview QA', kind: 'preview', url: `${ORIGIN}/${actionId}/index.html` }
    // The result is dropped, so the action returns without waiting for the phone to answer.
    void computer.ask(pageId, { kind: 'intent', intent })
  },
})

/** What the server behind those pages answers, without there being one. */
export async function readDemoPage(url: string): Promise<{ status: number; mime: string; bytes: Uint8Array }> {
  // The slash after the origin matters: without it, an address on port 12345 would also begin with
  // the origin and pass.
  if (!url.startsWith(`${ORIGIN}/`)) return { status: 404, mime: 'text/plain', bytes: utf8Bytes('Not there') }
  // Anything under the origin that is not in the editor folder is shown as Canvas, unknown paths
  // included.
  const name = url.includes('/editor/') ? 'Editor' : 'Canvas'
  const page = `<!doctype html><html lang="en"><title>${name}</title><meta name="viewport" content="width=device-width, initial-scale=1">
<style>:root{color-scheme:light dark}body{font:16px/1.5 system-ui;margin:24px}button{min-height:44px;padding:0 20px;font:inherit}</style>
<h1>${name} loaded</h1><p>Native preview regression</p><button onclick="this.textContent='Interaction passed'">Test interaction</button></html>`
  return { status: 200, mime: 'text/html', bytes: utf8Bytes(page) }
}
