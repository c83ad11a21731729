export interface LibraryPhoto {
  id: string
  filename: string
  uri: string
  width: number
  height: number
}

export interface PhotoPermission {
  granted: boolean
  canAskAgain: boolean
}

/** The phone's own photos, for an app that may look through them itself. */
export interface PhotoLibrary {
  readPermission(): Promise<PhotoPermission>
  requestPermission(): Promise<PhotoPermission>
  openSettings(): Promise<void>
  /** Newest first. */
  newest(count: number, onlyScreenshots: boolean): Promise<LibraryPhoto[]>
  /** Fails with the code `ERR_UNABLE_TO_LOAD` when only the entry itself is known. */
  info(id: string): Promise<{ localUri?: string; width?: number; height?: number }>
}

/** Android and browsers let the user choose photos in a picker of theirs, and give an app nothing to look through. */
export const photoLibrary: PhotoLibrary | null = null
