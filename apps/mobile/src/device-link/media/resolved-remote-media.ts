/** Of media that stay where they are. */
export const REMOTE_MEDIA_NEVER_EXPIRES = '9999-12-31T00:00:00.000Z'

/** A computer's medium under an address that a viewer on the phone can load. */
export interface ResolvedRemoteMedia {
  url: string
  /** Of the copy that the computer uploaded; empty when there is none. */
  ossKey: string
  mimeType: string
  size: number
  expiresAt: string
  previewable: boolean
  inlineBase64?: string
  /** Called by a player: until it calls the function that it gets, the file stays. */
  protectLocalFile?: () => () => void
}
export interface LocalMediaCopy {
  uri: string
  mimeType: string
  size: number
  version?: string
}

export const canPreviewResolvedRemoteMedia = (kind: string, mimeType: string): boolean =>
  ['image', 'video', 'audio'].includes(kind) && mimeType.startsWith(`${kind}/`)

/** The medium as the phone keeps it, or null when the copy is no picture. */
export function localCopyResolvedMedia(
  { ossKey }: Pick<ResolvedRemoteMedia, 'ossKey'>,
  copy: LocalMediaCopy | null | undefined,
): ResolvedRemoteMedia | null {
  if (!copy?.uri || !copy.mimeType.startsWith('image/')) return null
  const { uri: url, mimeType, size } = copy
  return { url, ossKey, mimeType, size, expiresAt: REMOTE_MEDIA_NEVER_EXPIRES, previewable: true }
}
