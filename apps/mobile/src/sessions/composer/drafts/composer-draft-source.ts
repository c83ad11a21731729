import { Listeners } from '@/lib/listeners'
import { type ComposerDocument, composerDocumentProjectedText } from '../document/composer-document'

export interface ComposerDraftSnapshot {
  document: ComposerDocument
  /** Its text as the field shows it. */
  draft: string
}

/** The text that is being written, for whoever follows it; they hear of it once a frame at most. */
export function createComposerDraftSource(document: ComposerDocument) {
  const listeners = new Listeners()
  const snapshotOf = (shown: ComposerDocument): ComposerDraftSnapshot => ({
    document: shown,
    draft: composerDocumentProjectedText(shown),
  })
  let snapshot = snapshotOf(document)
  let frame: number | null = null
  return {
    getSnapshot: () => snapshot,
    subscribe(listener: () => void): () => void {
      const unsubscribe = listeners.add(listener)
      return () => {
        unsubscribe()
        if (listeners.size > 0 || frame === null) return
        cancelAnimationFrame(frame)
        frame = null
      }
    },
    setDocument(next: ComposerDocument): void {
      if (next === snapshot.document) return
      snapshot = snapshotOf(next)
      if (frame !== null || listeners.size === 0) return
      frame = requestAnimationFrame(() => {
        frame = null
        listeners.emit()
      })
    },
  }
}
