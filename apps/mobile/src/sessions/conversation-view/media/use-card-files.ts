/*
 * Gives a plugin's card two functions bound to the conversation: one fetches a thumbnail through
 * the surrounding resolver, the other lets the user pick a file. Without a resolver in the
 * context, fetchPicture is left out of the result.
 */
import { useContext, useEffect, useMemo, useRef } from 'react'
import { useAuth } from '@/auth/auth-context'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import type { PickCardFile } from '@/plugins/cards/plugin-card-actions'
import type { FetchMailPicture } from '@/plugins/mail/use-mail-pictures'
import { pickMobileMailAttachment } from './pick-mail-attachment'
import { RemoteMediaContext } from './use-shown-picture'

/** What a plugin's card needs of the conversation around: pictures of the computer's, and files for it. */
export function useCardFiles(deviceId: string): { fetchPicture?: FetchMailPicture; pickFile: PickCardFile } {
  const resolve = useContext(RemoteMediaContext)
  const { getAccessToken } = useAuth()
  const life = useRef(new AbortController())
  useEffect(() => {
    // An aborted controller stays aborted, so each run of the effect needs a new one.
    const request = new AbortController()
    life.current = request
    return () => request.abort()
  }, [])
  return useMemo(
    () => ({
      ...(resolve && {
        fetchPicture: async (url, signal) =>
          (await resolve({ kind: 'image', url, previewable: true, thumbnail: true }, { signal })).url,
      }),
      async pickFile(deliver) {
        // Read when picking starts, so that isActive turns false if the signed-in owner changes
        // before the file is delivered.
        const owner = getMobileAuthOwner()
        const { signal } = life.current
        const isActive = () => !signal.aborted && isMobileAuthOwnerCurrent(owner)
        await pickMobileMailAttachment({ deviceId, getAccessToken, signal, isActive, deliver })
      },
    }),
    [resolve, getAccessToken, deviceId],
  )
}
