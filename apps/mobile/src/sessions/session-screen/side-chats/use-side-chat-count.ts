/*
 * Keeps the number of side chats of a task current while the screen has focus. The number comes
 * from asking the computer; the sessions in the store only signal that it may have changed. It is
 * asked for on focus, when that signal changes and when the store calls the reseed handler, and
 * the answer is kept together with the scope it belongs to.
 */
import { useCallback, useState } from 'react'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import { useSessionScreen } from '../session-screen-context'
import { mainTaskId } from './main-task'

/** The listed side chats of a task, as one text: another one means that the computer has to be asked again. */
function listedSideChats(deviceId: string, mainId: string): string {
  const belongs = store
    .getSessions()
    .filter(
      ({ deviceLinkDeviceId, parentSessionId, source, status }) =>
        deviceLinkDeviceId === deviceId &&
        parentSessionId === mainId &&
        source === 'side-chat' &&
        (status === 'active' || status === 'archived'),
    )
  // Sorted, so that a mere change of order in the store gives the same text and causes no request.
  return JSON.stringify(belongs.map(({ id }) => id).sort())
}

/** How many conversations stand beside the task; 0 until its computer has said so. */
export function useSideChatCount(enabled: boolean): number {
  const { place, session, transport } = useSessionScreen()
  const { deviceId } = place
  const mainId = mainTaskId(session)
  const [known, setKnown] = useState({ scope: '', count: 0 })
  // Ties a count to the device, the task and the auth generation. When one of them changes, the
  // old count no longer matches and the hook returns 0 without a reset.
  const scope = `${deviceId}:${mainId}:${getMobileAuthOwner().generation}`

  useFocusEffect(
    useCallback(() => {
      if (!enabled || !mainId) return
      const owner = getMobileAuthOwner()
      // Numbers the requests, because answers can overtake each other: with 1 and 2 under way, the
      // answer to 1 is dropped.
      let latest = 0
      let isLive = true
      const refresh = () => {
        latest += 1
        const request = latest
        // A rejected read, or an answer that is not an array, leaves the last known count in
        // place.
        transport.listSideChats(mainId).then(
          (chats) => {
            if (!Array.isArray(chats)) return
            if (isLive && request === latest && isMobileAuthOwnerCurrent(owner))
              setKnown({ scope, count: chats.length })
          },
          () => undefined,
        )
      }
      let sessions = store.getSessions()
      let listed = listedSideChats(deviceId, mainId)
      const unsubscribe = store.subscribe(() => {
        // Comparing the references first saves filtering and sorting when some other part of the
        // store has changed.
        if (store.getSessions() === sessions) return
        sessions = store.getSessions()
        const next = listedSideChats(deviceId, mainId)
        if (next === listed) return
        listed = next
        refresh()
      })
      const unregister = store.registerReseedHandler(deviceId, refresh)
      refresh()
      return () => {
        isLive = false
        unsubscribe()
        unregister()
      }
    }, [enabled, deviceId, mainId, transport, scope]),
  )
  return enabled && known.scope === scope ? known.count : 0
}
