/*
 * Gives a screen the state of one companion's talk together with its loading actions. The room
 * follows for as long as it is in use, and each time the screen has focus in the foreground it is
 * reloaded, then left again afterwards.
 */
import { useCallback, useEffect, useMemo, useRef } from 'react'
import { useChatClient } from '@/chat/client/use-chat-client'
import { useStore } from '@/lib/use-store'
import { whileInForeground } from '@/resources/while-in-foreground'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import { CompanionRoom } from './companion-room'

/** The talk with a companion, brought up to date whenever it comes before the user. */
export function useCloudCompanionRoom(actorId: string, name: string, active: boolean) {
  const account = useChatClient()
  const latestName = useRef(name)
  latestName.current = name
  // The name goes in as a getter over the ref, so a rename reaches the room without building a new
  // one.
  const room = useMemo(
    () => new CompanionRoom({ account, actorId: active ? actorId : '', name: () => latestName.current }),
    [account, actorId, active],
  )
  useEffect(() => room.follow(), [room])
  useFocusEffect(
    useCallback(
      () =>
        whileInForeground(() => {
          void room.reload()
          return room.leave
        }),
      [room],
    ),
  )
  const state = useStore(room.state)
  return useMemo(() => ({ ...state, reload: room.reload, loadOlder: room.loadOlder, media: room.media }), [state, room])
}
