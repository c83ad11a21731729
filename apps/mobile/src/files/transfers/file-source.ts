import type { FileProgress } from '@/device-link/media/peer-hooks'
import type { FileText } from './read-file-text'

export interface OpenFileOptions {
  signal?: AbortSignal
  /** For players: an address that gives the beginning before all of the file has come. */
  stream?: boolean
  /** A larger file is refused before it is fetched. */
  maxBytes?: number
  onProgress?: FileProgress
}

/** A file that a viewer can load, until it is released. */
export interface OpenedFile {
  url: string
  mimeType: string
  size: number
  /** Of an address that works for a while only; a new one is got by opening the file again. */
  expiresAt?: string
  release(): void
}

/** A file that a viewer shows, wherever it lies. */
export interface FileSource {
  name: string
  /** Where it lies on its computer; empty for what has no place that people know. */
  path: string
  /** Names the file among all that the phone knows of; absent for what is not kept. */
  key?: string
  /** A file whose place is told from this one's folder, for pages and documents that name others. */
  beside?(relPath: string): FileSource | null
  open(options?: OpenFileOptions): Promise<OpenedFile>
  readText(signal?: AbortSignal): Promise<FileText>
  /** Puts a copy of it at the path. */
  save(path: string, options: OpenFileOptions): Promise<{ mimeType?: string }>
}
