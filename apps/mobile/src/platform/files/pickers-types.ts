export interface PickedFile {
  /** `files` reads it, and an image view shows it. */
  uri: string
  name: string | null
  size: number | null
  mimeType: string | null
  width?: number
  height?: number
  durationMs?: number
}

export type PickResult =
  | { outcome: 'picked'; files: PickedFile[] }
  | { outcome: 'cancelled' }
  /** The user does not let the app use the camera. */
  | { outcome: 'denied' }
  /** This device has no camera. */
  | { outcome: 'unavailable' }

export interface PhotoPickOptions {
  /** One when absent. */
  limit?: number
  videos?: boolean
  /** Lets the user choose a square of it, where the system can. */
  square?: boolean
}
