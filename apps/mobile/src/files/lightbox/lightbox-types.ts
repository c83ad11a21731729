import type { AnnotationStroke } from './annotation-strokes'

export interface LightboxImage {
  /** The only one in its gallery. */
  key: string
  title: string
  url: string
  /** A small version that is on the phone already, to be looked at meanwhile. */
  thumbnail?: string | null
  payload: { media: { mimeType?: string } }
}

/** Lets the user draw on the picture that is shown. */
export interface LightboxAnnotation {
  submitLabel: string
  initialStrokesFor?(image: LightboxImage): readonly AnnotationStroke[]
  /** The viewer closes once this is done, and stays with the marks when it fails. */
  onSubmit(
    image: LightboxImage,
    displayUri: string,
    strokes: readonly AnnotationStroke[],
    shown: { mimeType: string; naturalWidth?: number; naturalHeight?: number },
  ): Promise<void>
}
