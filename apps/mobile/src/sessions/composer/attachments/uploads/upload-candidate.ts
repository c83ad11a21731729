import type { AnnotationStroke } from '@/files/lightbox/annotation-strokes'

export interface IncomingShareOrder {
  batchId: string
  index: number
}

/** Marks drawn on an image, with the clean picture beneath them. */
export interface CandidateAnnotation {
  strokes: AnnotationStroke[]
  sourceUri: string
  sourceMimeType: string
  /** The picture already carried marks whose strokes nobody has any more. */
  baseAnnotated?: true
}

/** What a source really is, once it has been loaded or converted. */
export interface ResolvedCandidate {
  uri?: string
  name?: string
  mimeType?: string
  size?: number
  width?: number
  height?: number
  skipPreprocess?: boolean
}

/** A file that the user wants to send, as its picker offers it. */
export interface AttachmentUploadCandidate {
  kind: 'image' | 'file'
  /** Empty for what is loaded only when its upload starts. */
  uri: string
  name: string
  /** 0 when nobody knows. */
  size: number
  mimeType?: string
  width?: number
  height?: number
  /** The asset of the photo library behind it. */
  sourceId?: string
  incomingShareOrder?: IncomingShareOrder
  skipPreprocess?: boolean
  resolve?: (signal: AbortSignal) => Promise<ResolvedCandidate>
  cleanupLocalUris?: (uris: readonly string[]) => void | Promise<void>
  onAbandoned?: () => void
  onConsumed?: () => void
  attachmentScopeKey?: string
  attachmentScopeGeneration?: number
  deviceId?: string
  sharedTaskId?: string
  annotation?: CandidateAnnotation
  replacesAttachmentId?: string
}

/** An upload on its way, as the tray shows it. */
export interface PendingAttachmentUpload {
  localId: string
  kind: 'image' | 'file'
  previewUri: string
  name: string
  size: number
  sourceId?: string
  failed?: true
}
