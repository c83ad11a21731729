import { filePathOf, withCssAddresses } from './file-addresses'
import type { PageAnswer, PageRequest } from './page-messages'

const decode = (base64: string): Uint8Array<ArrayBuffer> =>
  Uint8Array.from(atob(base64), (character) => character.charCodeAt(0))

/** The files of the page's folder, each fetched from the app when something first needs it. */
export function createPageFiles(send: (request: PageRequest) => void) {
  const waiting = new Map<number, { pieces: BlobPart[]; settle: (file: Blob | null) => void }>()
  const files = new Map<string, Promise<Blob | null>>()
  const addresses = new Map<string, Promise<string | null>>()
  let lastId = 0

  function read(path: string): Promise<Blob | null> {
    const known = files.get(path)
    if (known) return known
    const file = new Promise<Blob | null>((settle) => {
      lastId += 1
      waiting.set(lastId, { pieces: [], settle })
      send({ type: 'read', id: lastId, path })
    })
    files.set(path, file)
    return file
  }

  function receive(answer: Exclude<PageAnswer, { type: 'message' }>): void {
    const request = waiting.get(answer.id)
    if (!request) return
    if (answer.type === 'piece') {
      request.pieces.push(decode(answer.base64))
      if (!answer.isLast) {
        send({ type: 'more', id: answer.id })
        return
      }
    }
    waiting.delete(answer.id)
    request.settle(answer.type === 'piece' ? new Blob(request.pieces, { type: answer.mimeType }) : null)
  }

  /** An address that the browser can load, of a style sheet with those of its own files in it. */
  function addressOf(path: string): Promise<string | null> {
    const known = addresses.get(path)
    if (known) return known
    const address = read(path).then(async (file) => {
      if (!file) return null
      if (file.type !== 'text/css') return URL.createObjectURL(file)
      const css = await cssOf(await file.text(), path)
      return URL.createObjectURL(new Blob([css], { type: file.type }))
    })
    addresses.set(path, address)
    return address
  }

  /** `path` names the document or style sheet in which the text stands. */
  const cssOf = (css: string, path: string): Promise<string> =>
    withCssAddresses(css, async (address) => {
      const file = filePathOf(address, path)
      return file && file !== path ? addressOf(file) : null
    })

  return { read, receive, addressOf, cssOf }
}
export type PageFiles = ReturnType<typeof createPageFiles>
