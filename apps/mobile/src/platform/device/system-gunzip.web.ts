import type { SystemGunzip } from './system-gunzip-types'

/** Runs beside the page, and much faster than a script could. */
export const systemGunzip: SystemGunzip | null =
  'DecompressionStream' in globalThis
    ? async (packed, maxBytes) => {
        const { readable, writable } = new DecompressionStream('gzip')
        const writer = writable.getWriter()
        // What fails here fails the reading below, too.
        writer.write(packed).catch(() => undefined)
        writer.close().catch(() => undefined)
        const reader = readable.getReader()
        const decoder = new TextDecoder('utf-8', { ignoreBOM: true })
        let text = ''
        let length = 0
        for (let part = await reader.read(); !part.done; part = await reader.read()) {
          length += part.value.length
          if (length > maxBytes) {
            await reader.cancel()
            return null
          }
          text += decoder.decode(part.value, { stream: true })
        }
        return text + decoder.decode()
      }
    : null
