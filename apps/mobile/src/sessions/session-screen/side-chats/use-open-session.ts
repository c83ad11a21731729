import { useRouter } from 'expo-router'
import { useCallback } from 'react'
import type { SessionRecord } from 'tamber-shared/records'
import type { SessionScreenState } from '../session-screen-context'
import { isSideChat, mainTaskId } from './main-task'
import { type Beginning, useCreateSideChat } from './use-create-side-chat'

/** Leads to another conversation of the same computer, past the sheet that may be open. */
export function useOpenSession({ place, sheet }: SessionScreenState): (session: SessionRecord) => void {
  const router = useRouter()
  const { deviceId, deviceName } = place
  return useCallback(
    (session) => {
      sheet.set(null)
      const beside = isSideChat(session) ? { sideChat: '1', sideChatParentId: mainTaskId(session) ?? '' } : {}
      router.push({
        pathname: '/sessions/[sessionId]',
        params: { sessionId: session.id, deviceId, deviceName, ...beside },
      })
    },
    [sheet, router, deviceId, deviceName],
  )
}

/** Begins a conversation beside the task and goes there. False when it could not begin; the error line says why. */
export function useOpenSideChat(screen: SessionScreenState): (beginning: Beginning) => Promise<boolean> {
  const create = useCreateSideChat(screen)
  const open = useOpenSession(screen)
  return useCallback(
    async (beginning) => {
      const created = await create(beginning)
      if (created) open(created)
      return created !== null
    },
    [create, open],
  )
}
