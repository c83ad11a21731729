/*
 * Turns the actions of a message row into calls on the composer. For a guest, the side chat, edit
 * and rewind handlers are absent from the returned object, not merely idle. The result is memoized
 * and changes only with the draft, the side chat opener, the lock or the guest status.
 */
import { useMemo, useRef } from 'react'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import type { MessageRowActions } from '../../conversation-view/row-actions'
import type { SessionScreenState } from '../session-screen-context'
import { useOpenSideChat } from '../side-chats/use-open-session'
import type { SessionComposerState } from './use-session-composer'

type Handlers = Pick<
  MessageRowActions,
  'onAddToChat' | 'onAskInSideChat' | 'onEditMessage' | 'onPreviewRewind' | 'messageActionsLocked'
>

/** What a message's menu does with the composer. */
export function useMessageHandlers(screen: SessionScreenState, composer: SessionComposerState): Handlers {
  const openSideChat = useOpenSideChat(screen)
  // The composer is a new object on each render and would defeat the memo as a dependency; through
  // the ref a tap still reaches the current edit and rewind.
  const latest = useRef(composer)
  latest.current = composer
  const isLocked = composer.messageEdit.isSubmitting || composer.rewind.isBusy
  const { draft } = composer
  const isGuest = isSharedTaskPeer(screen.place.deviceId)
  return useMemo(
    () => ({
      onAddToChat: ({ body }) => draft.quote(body),
      // What changes the history, or begins other tasks, is not open to guests.
      ...(!isGuest && {
        onAskInSideChat: ({ body }) => void openSideChat({ quote: body }),
        onEditMessage: (clientId, message) => latest.current.messageEdit.begin(clientId, message),
        onPreviewRewind: (clientId, message) => void latest.current.rewind.open(clientId, message),
      }),
      messageActionsLocked: isLocked,
    }),
    [draft, openSideChat, isLocked, isGuest],
  )
}
