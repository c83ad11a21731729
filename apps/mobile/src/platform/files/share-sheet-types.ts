export interface ShareFileOptions {
  mimeType?: string
  /** Above the choices, where the system shows one. */
  title?: string
}
