export interface DownloadOptions {
  signal?: AbortSignal
  /** Bytes written so far, and all there will be; 0 when the sender does not say. */
  onProgress?(written: number, total: number): void
  /** One byte more ends the download. */
  maxBytes?: number
}
/** Brings what an address gives into a file, piece by piece. Fails unless the whole of it came, and leaves nothing then. */
export type DownloadToFile = (url: string, path: string, options?: DownloadOptions) => Promise<void>
