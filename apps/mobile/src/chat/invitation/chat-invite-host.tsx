/*
 * Mounts the invitation sheet for the current intent and, after a successful join, takes the user
 * to the group. The sheet is open only while the signed-in user matches the auth owner, no account
 * switch is running and no sign-in screen is in front. Closing and joining arrive as two callbacks
 * in that order: onClose notes the invitation and its owner, and onJoined needs that note to go
 * on.
 */
import { type Href, useRouter, useSegments } from 'expo-router'
import { useRef } from 'react'
import { useAuth } from '@/auth/auth-context'
import {
  getMobileAuthOwner,
  isMobileAuthOwnerCurrent,
  type MobileAuthOwner,
  subscribeMobileAuthOwner,
} from '@/auth/auth-owner'
import { closeChatInvite, setManualChatInviteLink, useChatInviteIntent } from '@/invitations/chat-invite'
import { useStore } from '@/lib/use-store'
import { randomUuid } from '@/platform/device/crypto'
import { laterPart, MountLaterPart } from '@/ui/panes/later-part'
import { useChatClient } from '../client/use-chat-client'
import { botGroupRoute } from '../group-screen/group-route'
import { useClipboardChatInvite } from './clipboard-invitation'

const sheet = laterPart(() => import('./chat-invite-sheet'))
const ownerStore = { get: getMobileAuthOwner, subscribe: subscribeMobileAuthOwner }

/** Shows the invitation to a group that a link, the clipboard or the user has brought, and leads into the group. */
export function ChatInviteHost() {
  const { user, initialized, isAuthenticated } = useAuth()
  const [segment] = useSegments() as string[]
  const isReady = initialized && isAuthenticated && segment !== '(auth)' && segment !== 'add-account'
  const owner = useStore(ownerStore)
  const isLive = isReady && owner.accountId !== '' && !owner.switching && user?.id === owner.accountId
  useClipboardChatInvite(isLive, owner)
  const intent = useChatInviteIntent()
  // Outlives the intent: once that is null, the sheet still has its id and link while it closes,
  // and the key stays the same.
  const shown = useRef<{ id: number; link: string | undefined } | null>(null)
  if (intent) shown.current = { id: intent.id, link: intent.link }
  const closed = useRef<{ id: number; owner: MobileAuthOwner } | null>(null)
  const openGroup = useOpenJoinedGroup()
  const { client } = useChatClient()
  if (!shown.current) return null
  const { id, link } = shown.current
  const isOpen = isLive && intent !== null
  return (
    <MountLaterPart part={sheet} open={isOpen} onUnavailable={() => closeChatInvite(id)}>
      {({ ChatInviteSheet }) => (
        <ChatInviteSheet
          key={id}
          visible={isOpen}
          link={link}
          manualLink={intent?.manualLink}
          retainTargetWhenHidden={intent !== null}
          hasOtherInvitation={intent?.hasOtherInvitation === true}
          onTargetChange={(target) => isMobileAuthOwnerCurrent(owner) && setManualChatInviteLink(id, target ?? '')}
          onClose={() => {
            closed.current = { id, owner }
            closeChatInvite(id)
          }}
          onJoined={(groupId) => {
            // The note is used up here, so one closing opens at most one group, and a note from
            // another invitation opens none.
            const by = closed.current
            closed.current = null
            if (by?.id !== id) return
            // Runs whether reveal succeeds or fails, since the user has joined either way. The
            // owner is compared again because the account may have changed during the wait.
            const open = () => {
              if (isMobileAuthOwnerCurrent(by.owner)) openGroup(groupId)
            }
            // Whoever had taken the group off their list and follows a link to it wants to see it.
            void client.reveal(groupId, randomUuid()).then(open, open)
          }}
        />
      )}
    </MountLaterPart>
  )
}

/** On top of the home, whatever was open before. */
function useOpenJoinedGroup(): (groupId: string) => void {
  const router = useRouter()
  return (groupId) => {
    // Screens stacked above the home go first, so that going back from the group doesn't lead into
    // them.
    if (router.canDismiss()) router.dismissAll()
    router.push(botGroupRoute({}, groupId) as Href)
  }
}
