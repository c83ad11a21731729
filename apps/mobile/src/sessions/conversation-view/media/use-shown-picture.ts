import { createContext, useContext, useEffect, useState } from 'react'
import type { PayloadMedia } from 'tamber-shared/tool-calls/tool-result-payload'

/** Fetches a medium from the computer that holds it, as something that can be shown. */
export type ResolveRemoteMedia = (
  media: Pick<PayloadMedia, 'kind' | 'url' | 'previewable'> & { thumbnail?: boolean },
  options?: { signal?: AbortSignal; skipCache?: boolean },
  listener?: { onLocalCopy?: (copy: { url: string }) => void },
) => Promise<{ url: string; previewable: boolean }>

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
  /** The picture that could not be drawn as it came, and is asked for once more. */
  const [asksAnew, setAsksAnew] = useState<string | null>(null)
  const skipCache = asksAnew === url
  const isPicture = kind === 'image'
  useEffect(() => {
    if (direct) return setShown({ uri: direct })
    if (!wanted || !isPicture) return
    if (!resolve) return setShown('failed')
    const request = new AbortController()
    const show = (next: ShownPicture) => request.signal.aborted || setShown(next)
    resolve(
      { kind, url, previewable },
      { signal: request.signal, skipCache },
      { onLocalCopy: (copy) => show({ uri: copy.url }) },
    ).then(
      (resolved) => show(resolved.previewable ? { uri: resolved.url } : 'failed'),
      () => show('failed'),
    )
    return () => request.abort()
  }, [direct, wanted, isPicture, kind, url, previewable, resolve, skipCache])
  const noteFailed = () => {
    const mayAskAnew = !direct && resolve && !skipCache
    setShown(mayAskAnew ? 'loading' : 'failed')
    if (mayAskAnew) setAsksAnew(url)
  }
  return [shown, noteFailed]
}
