import { useCallback, useEffect, useState } from 'react'
import { errorCode, errorMessage } from '@/lib/coded-error'

/** Fetches a picture from the computer that holds it, as something that can be shown. */
export type ResolvePicture = (
  media: { kind: 'image'; url: string; previewable: boolean },
  options: { signal: AbortSignal; skipCache?: boolean },
  listener: { onLocalCopy(copy: { url: string }): void },
) => Promise<{ url: string; previewable: boolean }>

const IS_HERE = /^(https?|data|file|blob):/i
const AWAY = /\b(?:NOT_CONNECTED|DEVICE_LINK_NOT_CONNECTED|DEVICE_OFFLINE|PEER_OFFLINE)\b/

/** Which sentence tells why a picture is missing. */
export function mediaLoadFailureKey(error: unknown): string {
  const text = `${errorCode(error) ?? ''} ${error == null ? '' : errorMessage(error)}`
  if (text.includes('MEDIA_SOURCE_MISSING')) return 'message.lightbox.sourceMissing'
  return AWAY.test(text) ? 'message.lightbox.deviceOffline' : 'message.lightbox.loadFailed'
}

/** Where a picture can be loaded from; one that lies on a computer is fetched once somebody looks at it. */
export function useLightboxPicture(url: string, isWanted: boolean, resolve?: ResolvePicture) {
  const isHere = IS_HERE.test(url)
  const [found, setFound] = useState<{ uri: string } | null>(null)
  const [failure, setFailure] = useState<string | null>(null)
  const [attempt, setAttempt] = useState(0)
  const isFound = found !== null
  useEffect(() => {
    if (isHere || !isWanted || isFound) return
    const request = new AbortController()
    const show = (uri: string) => request.signal.aborted || setFound({ uri })
    const fail = (error: unknown) => request.signal.aborted || setFailure(mediaLoadFailureKey(error))
    if (!resolve) return void fail(null)
    resolve(
      { kind: 'image', url, previewable: false },
      { signal: request.signal, ...(attempt > 0 && { skipCache: true }) },
      { onLocalCopy: (copy) => setFound({ uri: copy.url }) },
    ).then((media) => (media.previewable ? show(media.url) : fail(null)), fail)
    return () => {
      // One that was found stays: its copy on the phone is still being made.
      if (!isFound) request.abort()
    }
  }, [isHere, isWanted, isFound, url, resolve, attempt])
  const retry = useCallback(() => {
    setFound(null)
    setFailure(null)
    setAttempt((count) => count + 1)
  }, [])
  return {
    uri: isHere ? url : (found?.uri ?? null),
    failure,
    noteFailed: useCallback(() => setFailure('message.lightbox.loadFailed'), []),
    retry,
  }
}
