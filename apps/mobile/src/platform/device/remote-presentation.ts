/*
 * Reads and writes the phone's clipboard as JSON text and names its states by a counter. Counting
 * begins with the first call of `clipboardVersion`; from then on clipboard events and changes of
 * the app's state both raise it. `syncClipboard` writes only if the caller's version still matches
 * the counter.
 */
import {
  addClipboardListener,
  getImageAsync,
  getStringAsync,
  hasImageAsync,
  StringFormat,
  setImageAsync,
  setStringAsync,
} from 'expo-clipboard'
import type { ClipboardContent } from 'tamber-shared/remote-desktop/clipboard-content'
import { appState } from './app-state'
import type { RemotePresentation } from './remote-presentation-types'

let copies = 0
let isListening = false

/** Android tells of copies only while the app is in front; what happened meanwhile counts as one. */
function listen(): void {
  if (isListening) return
  isListening = true
  const count = () => {
    copies += 1
  }
  addClipboardListener(count)
  appState.subscribe(count)
}
const version = () => `copy ${copies}`

/**
 * Writes one format, the first present of image, HTML and text: content with both `html` and
 * `text` goes out as HTML alone.
 */
async function write(content: string): Promise<void> {
  const { png, text, url, html } = JSON.parse(content) as ClipboardContent
  if (png) await setImageAsync(png)
  else if (html) await setStringAsync(html, { inputFormat: StringFormat.HTML })
  else if (text ?? url) await setStringAsync(text ?? url ?? '')
  else throw Object.assign(new Error('CLIPBOARD_UNSUPPORTED'), { code: 'CLIPBOARD_UNSUPPORTED' })
}

export const remotePresentation: RemotePresentation | null = {
  async clipboardVersion() {
    listen()
    return version()
  },
  async readClipboard() {
    if (await hasImageAsync()) {
      const picture = await getImageAsync({ format: 'png' })
      // Expo gives a data URL, while the JSON carries only the base64 behind its comma.
      if (picture) return JSON.stringify({ png: picture.data.replace(/^data:[^,]*,/, '') })
    }
    const text = await getStringAsync()
    if (!text) throw Object.assign(new Error('CLIPBOARD_EMPTY'), { code: 'CLIPBOARD_EMPTY' })
    return JSON.stringify({ text })
  },
  async syncClipboard(content, basedOn) {
    if (basedOn !== version()) throw Object.assign(new Error('CLIPBOARD_CHANGED'), { code: 'CLIPBOARD_CHANGED' })
    await write(content)
    // Counts its own write at once, so that the version returned is new even if no event has come
    // yet: "copy 3" becomes "copy 4".
    copies += 1
    return version()
  },
  writeClipboard: write,
}
