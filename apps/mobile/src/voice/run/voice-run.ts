export type VoiceRunState = 'idle' | 'listening' | 'submitting' | 'refining' | 'done' | 'error'

export interface VoiceSegment {
  id: string
  source: 'mic'
  status: 'draft' | 'submitted'
  text: string
  /** What was heard, when `text` is a refined form of it. */
  basedOnText?: string
  updatedAt: number
}
/** Where the owner has placed a text. */
export interface VoiceTextRange {
  id: string
  userTouched: boolean
}
export interface VoiceInputCallbacks {
  onStateChanged?(state: VoiceRunState, reason?: string): void
  onDraftChanged(text: string, segment: VoiceSegment, source: 'partial' | 'stable' | 'refinement'): void
  onSubmitted(text: string, segment: VoiceSegment): VoiceTextRange | undefined
  onError?(message: string, code: string | undefined, details: { transcriptKept: boolean }): void
}
