/** A file of a computer: its bytes, the object to which the computer uploaded it, or a copy staged on the phone. */
export interface RemoteMediaResult {
  ossKey?: string
  mimeType?: string
  size?: number
  version?: string
  inlineBase64?: string
  transferRequired?: boolean
  /** Keeps the uploaded object on the phone, once its address is known. */
  cacheDownload?: (getUrl: string) => Promise<RemoteMediaResult | null>
}

/** Names the content of one version of a file. */
export const validFileVersion = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)
