export interface ResumableDownloadOptions {
  signal: AbortSignal
  /** Bytes that stand in the file, and all there will be; 0 when the sender does not say. */
  onProgress(written: number, total: number): void
}
/**
 * Brings a file on from where it stands, or from its first byte. False when the signal ended it: what has come stays.
 * Fails with "HTTP 416" when the sender can't go on from there.
 */
export type ResumeDownload = (
  url: string,
  path: string,
  offset: number,
  options: ResumableDownloadOptions,
) => Promise<boolean>
