import { useEffect, useState } from 'react'
import { encodeBase64 } from 'tamber-shared/base64'
import { addressForView } from '../network/plain-http'
import { addressOfFile, files } from './files.web'

/** Copies of a computer's files have names without an ending. */
const DRAWING = /^\s*<(?:\?xml|!--|!doctype svg|svg)/i
const beginsLikeDrawing = async (uri: string) =>
  DRAWING.test(new TextDecoder().decode(await files.readBytes(uri, { offset: 0, length: 64 })))

/** A drawing may hold programs. Opened in a tab of its own, it must not have the app's origin, as the app's files do. */
const addressOf = async (uri: string) =>
  uri.endsWith('.svg') || (await beginsLikeDrawing(uri))
    ? `data:image/svg+xml;base64,${encodeBase64(await files.readBytes(uri))}`
    : addressOfFile(uri)

/** The browser shows the app's own files only under addresses that it makes for them. */
export function useViewUri(uri: string | null | undefined): string | null {
  const [found, setFound] = useState<{ uri: string; address: string } | null>(null)
  const isKeptFile = uri?.startsWith('file:') === true
  useEffect(() => {
    if (!uri || !isKeptFile) return
    let isShown = true
    addressOf(uri).then(
      (address) => isShown && setFound({ uri, address }),
      () => undefined,
    )
    return () => {
      isShown = false
    }
  }, [uri, isKeptFile])
  if (!isKeptFile) return uri ? addressForView(uri) : null
  return found?.uri === uri ? found.address : null
}
