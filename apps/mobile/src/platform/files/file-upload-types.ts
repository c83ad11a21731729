export interface FileUploadOptions {
  headers: Record<string, string>
  signal?: AbortSignal
  /** Bytes sent so far. */
  onProgress?: (sent: number) => void
}
/** Any answer counts as success here; its status is the caller's to judge. */
export type UploadFile = (
  url: string,
  path: string,
  options: FileUploadOptions,
) => Promise<{ status: number; body: string }>
