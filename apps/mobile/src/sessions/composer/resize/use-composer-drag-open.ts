import { useCallback, useEffect, useRef, useState } from 'react'

const HANDOVER_MS = 800

/**
 * Draws the composer open while a finger pulls it open, and a moment longer: until what the commit asked for, as the
 * focus of the field, keeps it open by itself.
 */
export function useComposerDragOpen(isSettled: boolean, onCommit: () => void) {
  const [composerDragOpen, setDragOpen] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const latest = useRef(onCommit)
  latest.current = onCommit
  const handleComposerDragOpenChange = useCallback((isOpen: boolean) => {
    clearTimeout(timer.current)
    setDragOpen(isOpen)
  }, [])
  const handleComposerDragOpenCommit = useCallback(() => {
    clearTimeout(timer.current)
    latest.current()
    timer.current = setTimeout(() => setDragOpen(false), HANDOVER_MS)
  }, [])
  useEffect(() => {
    if (isSettled) handleComposerDragOpenChange(false)
  }, [isSettled, handleComposerDragOpenChange])
  // A screen that is hidden meanwhile would come back with a composer that nobody holds open.
  useEffect(() => () => handleComposerDragOpenChange(false), [handleComposerDragOpenChange])
  return { composerDragOpen, handleComposerDragOpenChange, handleComposerDragOpenCommit }
}
