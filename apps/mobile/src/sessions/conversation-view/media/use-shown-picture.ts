import { createContext, useContext, useEffect, useState } from 'react'
import type { PayloadMedia } from '../../presentation/payload-media'

/** Fetches a medium from the computer that holds it, as something that can be shown. */
export type ResolveRemoteMedia = (
  media: Pick<PayloadMedia, 'kind' | 'url' | 'previewable'>,
  options?: { signal?: AbortSignal },
) => Promise<{ url: string }>

/** Of the conversation around; without it only media from the web and from this phone are shown. */
export const RemoteMediaContext = createContext<ResolveRemoteMedia | undefined>(undefined)

export type ShownPicture = { uri: string } | 'loading' | 'failed'

/** Where a picture can be drawn from. One that lies on the computer is fetched once it is `wanted`. */
export function useShownPicture(
  { kind, url, previewable }: Pick<PayloadMedia, 'kind' | 'url' | 'previewable'>,
  { wanted, localUri }: { wanted: boolean; localUri?: string | null },
): [shown: ShownPicture, noteFailed: () => void] {
  const resolve = useContext(RemoteMediaContext)
  const direct = localUri ?? (previewable || /^(https?|data|file|blob):/i.test(url) ? url : null)
  const [shown, setShown] = useState<ShownPicture>(direct ? { uri: direct } : 'loading')
  const isPicture = kind === 'image'
  useEffect(() => {
    if (direct) return setShown({ uri: direct })
    if (!wanted || !isPicture) return
    if (!resolve) return setShown('failed')
    const request = new AbortController()
    resolve({ kind, url, previewable }, { signal: request.signal }).then(
      (resolved) => request.signal.aborted || setShown({ uri: resolved.url }),
      () => request.signal.aborted || setShown('failed'),
    )
    return () => request.abort()
  }, [direct, wanted, isPicture, kind, url, previewable, resolve])
  return [shown, () => setShown('failed')]
}
