/*
 * Works out what can be done with one message and hands back three things: the menu to show, a
 * function that carries out a chosen entry, and a fork callback. An entry is offered only if the
 * screen supplied its handler and, for some, if the message has the right kind. The choice comes
 * back through `run`, which calls that same handler. Fork has no flag in the menu and is returned
 * beside it.
 */
import { useMemo } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import type { NormalizedMessage } from '../../conversation/messages/normalized-message'
import { clientIdOf } from '../list/item-client-ids'
import type { MessageRowActions } from '../row-actions'
import { buildMessageDraft } from './message-draft'
import { buildMobileMessageMenu, type MessageMenuAction } from './message-menu'

/** What this message offers, as far as the screen can do it. */
export function useMessageActions(message: NormalizedMessage, actions: MessageRowActions) {
  const { language } = useTranslation()
  const clientId = clientIdOf(message)
  const isUser = message.kind === 'user'
  const isLastInput = clientId === actions.lastUserInputClientId
  const { onAskInSideChat, onAddToChat, onCopyMessageLink } = actions
  const { onEditMessage, onPreviewRewind, onForkMessage, onDeleteMessage } = actions
  // biome-ignore lint/correctness/useExhaustiveDependencies: its texts follow the language
  const menu = useMemo(
    () =>
      buildMobileMessageMenu({
        canSideChat: Boolean(onAskInSideChat) && !isUser,
        canAddToChat: Boolean(onAddToChat),
        canCopyLink: Boolean(onCopyMessageLink),
        canEditInMenu: Boolean(onEditMessage) && isUser && isLastInput,
        canRewind: Boolean(onPreviewRewind) && isUser,
        canDelete: Boolean(onDeleteMessage),
      }),
    [
      ...[onAskInSideChat, onAddToChat, onCopyMessageLink, onEditMessage, onPreviewRewind, onDeleteMessage],
      ...[isUser, isLastInput, language],
    ],
  )
  // The menu flags are not checked again here; a handler the screen lacks simply makes the call do
  // nothing.
  const run = (action: MessageMenuAction) => {
    if (action === 'side-chat') return onAskInSideChat?.(message)
    if (action === 'add-to-chat') return onAddToChat?.(message)
    switch (action) {
      case 'copy-link':
        return onCopyMessageLink?.(clientId)
      case 'edit':
        // Attachments are set after the spread, so the message's own list wins over one in the
        // draft.
        return onEditMessage?.(clientId, { ...buildMessageDraft(message), attachments: message.attachments ?? [] })
      case 'rewind':
        return onPreviewRewind?.(clientId, buildMessageDraft(message))
      case 'delete':
        return onDeleteMessage?.(clientId)
    }
  }
  // Stays undefined when the screen cannot fork, so callers can test for it; only user messages
  // pass a draft.
  const fork = onForkMessage
    ? () => onForkMessage(clientId, isUser ? buildMessageDraft(message) : undefined)
    : undefined
  return { menu, run, fork }
}
