export interface FileEntry {
  size: number
  /** Milliseconds since the epoch. */
  modifiedAt: number
  isDirectory: boolean
}

/** A file that grows piece by piece; it is whole once `close` is done. */
export interface FileWriter {
  write(bytes: Uint8Array): Promise<void>
  close(): Promise<void>
}

/** Files of the app's own. Paths are URIs below one of the two folders; missing parent folders are made by the writers. */
export interface Files {
  /** Kept until the app is removed. */
  documentDirectory: string
  /** The system may empty it when space runs out. */
  cacheDirectory: string
  readText(path: string): Promise<string>
  readBytes(path: string, range?: { offset: number; length: number }): Promise<Uint8Array<ArrayBuffer>>
  writeText(path: string, text: string): Promise<void>
  writeBytes(path: string, bytes: Uint8Array): Promise<void>
  /** Behind what stands there, or as a new file. */
  appendText(path: string, text: string): Promise<void>
  /** For what is too large to stand in memory. Starts the file anew; one writer at a time. */
  openWriter(path: string): Promise<FileWriter>
  /** Written beside, then renamed: after a crash the old text stands there, or the new one, whole. */
  replaceText(path: string, text: string): Promise<void>
  /** Takes the place of a file that stands there. */
  rename(from: string, to: string): Promise<void>
  copy(from: string, to: string): Promise<void>
  /** A file or a folder with all it holds; silent when there is none. */
  remove(path: string): Promise<void>
  makeDirectory(path: string): Promise<void>
  /** Names in the folder; empty when there is none. */
  list(path: string): Promise<string[]>
  info(path: string): Promise<FileEntry | null>
  freeBytes(): Promise<number>
}
