import { useCallback, useLayoutEffect, useMemo, useRef } from 'react'
import type { VoiceDraftUpdate } from '../document/document-editing'

type WriteDraft = (update: VoiceDraftUpdate) => void

/** The way of a dictation into the composer that it began in; what comes after the user has moved on is dropped. */
export function useComposerVoiceDraftWriter(sessionId: string, writeDraft: WriteDraft): WriteDraft {
  // Each visit has its own: a dictation of an earlier one must not write into the same task's composer either.
  const visit = useMemo(() => ({ sessionId }), [sessionId])
  const open = useRef<{ visit: object; writeDraft: WriteDraft } | null>(null)
  useLayoutEffect(() => {
    open.current = { visit, writeDraft }
  }, [visit, writeDraft])
  useLayoutEffect(
    () => () => {
      if (open.current?.visit === visit) open.current = null
    },
    [visit],
  )
  return useCallback(
    (update) => {
      if (open.current?.visit === visit) open.current.writeDraft(update)
    },
    [visit],
  )
}
