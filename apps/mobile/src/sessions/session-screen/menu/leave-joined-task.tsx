/*
 * Carries out a request to leave a shared task. The menu makes the request by setting the sheet
 * kind to 'leave'; this component takes it up, starts the leave flow and renders that flow's
 * dialog.
 */
import { useRouter } from 'expo-router'
import { useEffect, useRef } from 'react'
import { useStore } from '@/lib/use-store'
import { useLeaveSharedTask } from '../../shared-tasks/access/use-leave-shared-task'
import { useSessionScreen } from '../session-screen-context'

/** Asks, and leaves the shared task on screen. */
export function LeaveJoinedTask() {
  const { place, sheet, errorLine } = useSessionScreen()
  const router = useRouter()
  const { leave, dialog } = useLeaveSharedTask({
    deviceId: place.deviceId,
    enabled: true,
    onLeft: () => router.replace('/'),
    onError: errorLine.set,
  })
  const isWanted = useStore(sheet, (open) => open?.kind === 'leave')
  // The ref gives the effect the newest leave without depending on it; as a dependency, a new
  // function could start the flow twice.
  const latestLeave = useRef(leave)
  latestLeave.current = leave
  useEffect(() => {
    if (!isWanted) return
    // Clearing the request makes isWanted false, so the next request is a change again and runs
    // the effect.
    sheet.set(null)
    void latestLeave.current()
  }, [isWanted, sheet])
  return dialog
}
