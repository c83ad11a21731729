/*
 * Reads and writes the browser's clipboard as JSON text of its formats. `version` has to read the
 * whole clipboard and compare it with `last`, the content seen before; a difference raises
 * `copies`. `syncClipboard` therefore reads before it writes, to notice a copy made elsewhere, and
 * again afterwards, to take its own write into `last`.
 */
import type { ClipboardContent } from 'tamber-shared/remote-desktop/clipboard-content'
import type { RemotePresentation } from './remote-presentation-types'

const failure = (code: string) => Object.assign(new Error(code), { code })
const TYPES = { text: 'text/plain', html: 'text/html', png: 'image/png' } as const

/**
 * `btoa` takes characters up to code 255, so each byte becomes one character first.
 */
function base64(bytes: Uint8Array): string {
  let text = ''
  for (const byte of bytes) text += String.fromCharCode(byte)
  return btoa(text)
}

async function read(): Promise<string> {
  // A browser gives the clipboard only to a page that is worked on, and asks the user the first time.
  const items = await navigator.clipboard.read().catch((error) => {
    // A page without focus is refused with the same error name, so only a refusal in a focused
    // page counts as a missing permission.
    throw document.hasFocus() && error?.name === 'NotAllowedError' ? failure('CLIPBOARD_PERMISSION') : error
  })
  const content: ClipboardContent = {}
  for (const item of items) {
    for (const [format, type] of Object.entries(TYPES)) {
      if (!item.types.includes(type)) continue
      const blob = await item.getType(type)
      const value = format === 'png' ? base64(new Uint8Array(await blob.arrayBuffer())) : await blob.text()
      // Empty values are left out, and of two items with the same format the later one wins.
      if (value) content[format as keyof typeof TYPES] = value
    }
  }
  if (Object.keys(content).length === 0) throw failure('CLIPBOARD_EMPTY')
  return JSON.stringify(content)
}

async function write(content: string): Promise<void> {
  const { text, url, html, png } = JSON.parse(content) as ClipboardContent
  const parts: Record<string, Blob> = {}
  // A link without text is written as plain text.
  const words = text ?? url
  if (words) parts[TYPES.text] = new Blob([words], { type: TYPES.text })
  if (html) parts[TYPES.html] = new Blob([html], { type: TYPES.html })
  if (png) {
    const bytes = Uint8Array.from(atob(png), (letter) => letter.charCodeAt(0))
    parts[TYPES.png] = new Blob([bytes], { type: TYPES.png })
  }
  if (Object.keys(parts).length === 0) throw failure('CLIPBOARD_UNSUPPORTED')
  // All formats go into one item, so that the place of pasting can choose among them.
  await navigator.clipboard.write([new ClipboardItem(parts)])
}

let copies = 0
let last = ''
/** Browsers say nothing of copies elsewhere: what is there is compared. */
async function version(): Promise<string> {
  const content = await read().catch((error) => {
    // An empty clipboard is a state like any other here: it gets a version instead of an error.
    if (error?.code === 'CLIPBOARD_EMPTY') return ''
    throw error
  })
  // After "copy 1", the same content stays "copy 1", and other content gives "copy 2".
  if (content !== last) copies += 1
  last = content
  return `copy ${copies}`
}

export const remotePresentation: RemotePresentation | null =
  typeof navigator !== 'undefined' && typeof navigator.clipboard?.read === 'function'
    ? {
        clipboardVersion: version,
        readClipboard: read,
        async syncClipboard(content, basedOn) {
          if (basedOn !== (await version())) throw failure('CLIPBOARD_CHANGED')
          await write(content)
          return version()
        },
        writeClipboard: write,
      }
    : null
