import { useEffect, useState } from 'react'
import { files } from './files'

/** The browser shows the app's own files only under addresses that it makes for them. */
export function useViewUri(uri: string | null | undefined): string | null {
  const [found, setFound] = useState<{ uri: string; address: string } | null>(null)
  const isKeptFile = uri?.startsWith('file:') === true
  useEffect(() => {
    if (!uri || !isKeptFile) return
    let isShown = true
    files.viewUri(uri).then(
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
