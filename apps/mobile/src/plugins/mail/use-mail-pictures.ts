import { useEffect, useState } from 'react'
import { encodeBase64 } from 'tamber-shared/base64'
import type { MailPicture } from 'tamber-shared/mail/mail-card'
import { files } from '@/platform/files/files'
import { httpRequest } from '@/platform/network/http'

/** Brings a picture of the computer's to the phone; resolves to where it can be read. */
export type FetchMailPicture = (url: string, signal: AbortSignal) => Promise<string>

const MAX_PICTURE_BYTES = 2_097_152
const MAX_TOTAL = 8_388_608
const NONE: Readonly<Record<string, string>> = {}

/** A mail's page reads nothing but itself: its pictures come as part of their address. */
async function embed(uri: string, name: string, signal: AbortSignal): Promise<string | null> {
  if (uri.startsWith('data:image/')) return uri
  const bytes = /^https?:/.test(uri)
    ? new Uint8Array(await (await httpRequest(uri, { signal })).arrayBuffer())
    : await files.readBytes(uri)
  const type = name.split('.').at(-1)?.replace('jpg', 'jpeg')
  return bytes.length <= MAX_PICTURE_BYTES ? `data:image/${type};base64,${encodeBase64(bytes)}` : null
}

/** The pictures in a mail's text by their names there, one after the other as they arrive. */
export function useMailPictures(pictures: readonly MailPicture[], fetchPicture: FetchMailPicture | undefined) {
  const key = JSON.stringify(pictures)
  const [loaded, setLoaded] = useState({ key: '', urls: NONE })
  useEffect(() => {
    const wanted = JSON.parse(key) as MailPicture[]
    if (!fetchPicture || wanted.length === 0) return
    const request = new AbortController()
    const load = async () => {
      let urls = NONE
      let total = 0
      for (const { cid, url } of wanted) {
        if (request.signal.aborted || total > MAX_TOTAL) return
        const picture = await fetchPicture(url, request.signal).then(
          (uri) => embed(uri, url, request.signal),
          () => null,
        )
        if (!picture || request.signal.aborted) continue
        total += picture.length
        urls = { ...urls, [cid]: picture }
        setLoaded({ key, urls })
      }
    }
    load().catch(() => undefined)
    return () => request.abort()
  }, [key, fetchPicture])
  return loaded.key === key ? loaded.urls : NONE
}
