/*
 * Connects the picture sharing of a screen to its ticked messages and signed-in user.
 */
import { useAuth } from '@/auth/auth-context'
import { usePictureShare } from '../../share-image/use-picture-share'
import type { SessionScreenState } from '../session-screen-context'
import { tickedMessages } from './ticked-messages'

/** Makes a picture of the ticked messages of a task. */
export function useSelectionShare({ place, conversation, isSharing }: SessionScreenState) {
  const { user } = useAuth()
  return usePictureShare({
    scope: place.sessionId,
    isSharing,
    // Reads the conversation when called, not when rendered; none at all counts as empty.
    collect: () =>
      tickedMessages(conversation.get()?.items ?? [], { accountId: user?.id, remoteDeviceId: place.deviceId }),
  })
}
