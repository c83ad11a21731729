import { useEffect, useState } from 'react'
import { encodeBase64 } from 'tamber-shared/base64'
import { addressOfFile, files } from './files.web'

/** A drawing may hold programs. Opened in a tab of its own, it must not have the app's origin, as the app's files do. */
const addressOf = async (uri: string) =>
  uri.endsWith('.svg') ? `data:image/svg+xml;base64,${encodeBase64(await files.readBytes(uri))}` : addressOfFile(uri)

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
  if (!isKeptFile) return uri || null
  return found?.uri === uri ? found.address : null
}
