/*
 * Mounts the move sheet while the shared `sheet` store says "move" and clears that entry once the
 * sheet has closed.
 */
import { useState } from 'react'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { useStore } from '@/lib/use-store'
import { SessionProjectMoveSheet } from '../../session-actions/move/session-project-move-sheet'
import { useSessionScreen } from '../session-screen-context'

/** Moves the task into another folder. */
export function SessionMoveSheet() {
  const { sheet } = useSessionScreen()
  return useStore(sheet, (open) => open?.kind === 'move') ? <MoveSheet /> : null
}

function MoveSheet() {
  const { place, session, sheet } = useSessionScreen()
  // The initializer runs once per mount, so the owner read at opening stays the same until the
  // sheet goes, even if the signed-in account changes meanwhile.
  const [owner] = useState(getMobileAuthOwner)
  if (!session) return null
  return (
    <SessionProjectMoveSheet
      session={session}
      preferredDeviceId={place.deviceId}
      owner={owner}
      onClosed={() => sheet.set((open) => (open?.kind === 'move' ? null : open))}
    />
  )
}
