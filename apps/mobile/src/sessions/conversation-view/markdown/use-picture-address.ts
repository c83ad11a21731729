import { useCallback, useContext } from 'react'
import { ChatFilePathContext } from '../../rich-text/links/chat-file-path-context'
import {
  isMobileMarkdownImageDirectUrl,
  mobileMarkdownImageUrlForWorkdir,
  mobileMarkdownManagedImagePreviewUrl,
} from '../../rich-text/markdown/markdown-images'
import { RemoteMediaContext } from '../media/use-shown-picture'
import { MarkdownContext } from './markdown-context'

/** Where a picture that a text names can be loaded from; null for one that is shown by its words alone. */
export function usePictureAddress(): (url: string) => string | null {
  const files = useContext(ChatFilePathContext)
  const canFetch = useContext(RemoteMediaContext) !== undefined
  const { imageCacheKey, publicMediaOnly } = useContext(MarkdownContext) ?? {}
  return useCallback(
    (url) => {
      if (isMobileMarkdownImageDirectUrl(url)) return url
      if (publicMediaOnly || !canFetch) return null
      const place = [files?.workdir, imageCacheKey, files?.remoteHostId, files?.sessionId] as const
      // Below the task's folder the computer is held to that folder.
      return mobileMarkdownManagedImagePreviewUrl(url, ...place) ?? mobileMarkdownImageUrlForWorkdir(url, ...place)
    },
    [publicMediaOnly, canFetch, imageCacheKey, files?.workdir, files?.remoteHostId, files?.sessionId],
  )
}
