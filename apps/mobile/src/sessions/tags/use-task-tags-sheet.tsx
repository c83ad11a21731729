/*
 * Opens the tags sheet only after the sheet before it has closed. The caller opens with a task,
 * and passes on the moment when its own sheet is gone.
 */
import { useRef, useState } from 'react'
import { MountOnFirstOpen } from '@/ui/panes/mount-on-first-open'
import type { RemoteSession } from '../store/remote-session'
import { TaskTagsSheet } from './task-tags-sheet'

/** The tags of a task from the sheet of its other actions, which leaves the screen first. */
export function useTaskTagsSheet() {
  const [session, setSession] = useState<RemoteSession | null>(null)
  const [isOpen, setOpen] = useState(false)
  const awaited = useRef<RemoteSession | null>(null)
  return {
    open(next: RemoteSession, closeParent: () => void) {
      // Stored before the parent is told to close, so it is there even if the closing is reported
      // at once.
      awaited.current = next
      closeParent()
    },
    parentClosed() {
      // The parent also closes for other reasons, and then nothing is waiting.
      if (!awaited.current) return
      setSession(awaited.current)
      setOpen(true)
      awaited.current = null
    },
    sheet: (
      <MountOnFirstOpen open={isOpen}>
        {() => (session ? <TaskTagsSheet session={session} visible={isOpen} onClose={() => setOpen(false)} /> : null)}
      </MountOnFirstOpen>
    ),
  }
}
