/*
 * Hands over from one sheet to the next. Opening stores a request and asks the parent sheet to
 * close; only when the parent reports that it has closed does the request become state and the
 * move sheet appear. Sessions that may not be moved are refused at the start.
 */
import { type ReactNode, useCallback, useRef, useState } from 'react'
import { getMobileAuthOwner, type MobileAuthOwner } from '@/auth/auth-owner'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import type { RemoteSession } from '../../store/remote-session'
import { SessionProjectMoveSheet } from './session-project-move-sheet'

const STAYING_SOURCES: readonly unknown[] = ['review', 'bot']

/** A task that another machine or agent steers stays where it is. */
export const sessionAllowsProjectMove = (session: RemoteSession | null | undefined): session is RemoteSession =>
  session?.status === 'active' &&
  !session.remoteHostId &&
  !STAYING_SOURCES.includes(session.source) &&
  session.brumeRole !== 'worker' &&
  !isSharedTaskPeer(session.deviceLinkDeviceId) &&
  !isSharedTaskPeer(session.canonicalDeviceId)

interface MoveRequest {
  session: RemoteSession
  deviceId?: string
  owner: MobileAuthOwner
}

/** The sheet that moves a task into another folder. It comes only when the sheet that led to it has gone. */
export function useSessionProjectMoveSheet() {
  const pending = useRef<MoveRequest | null>(null)
  const [active, setActive] = useState<MoveRequest | null>(null)
  const open = useCallback((session: RemoteSession, closeParent: () => void, deviceId?: string) => {
    if (!sessionAllowsProjectMove(session)) return
    // Stored before the parent is asked to close, as it could report back at once. The owner is
    // taken now, so a change of account during the handover is noticed later.
    pending.current = { session, deviceId, owner: getMobileAuthOwner() }
    closeParent()
  }, [])
  const parentClosed = useCallback(() => {
    // A parent that closes for another reason finds no request and opens nothing.
    if (pending.current) setActive(pending.current)
    pending.current = null
  }, [])
  const sheet: ReactNode = active ? (
    <SessionProjectMoveSheet
      key={active.session.id}
      session={active.session}
      preferredDeviceId={active.deviceId}
      owner={active.owner}
      onClosed={() => setActive(null)}
    />
  ) : null
  return { open, parentClosed, sheet }
}
