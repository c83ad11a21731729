/*
 * Gathers what can be done with one message and carries out the choice. Buttons builds a list of
 * entries from the message, its general menu and the threads; CompanionMessageActions draws them
 * and reports back an id, which choose sends to the right handler. The ids tie the two ends
 * together, so an entry whose id choose does not name ends up in the general run.
 */
import { formatPresentationTime } from '@/i18n/presentation-localizer'
import { useTranslation } from '@/i18n/use-translation'
import { readMoment } from '@/lib/read-record'
import { stripChatQuoteMarkerLines } from '@/sessions/composer/quotes/chat-quote-format'
import type { NormalizedMessage } from '@/sessions/conversation/messages/normalized-message'
import { useCopyText } from '@/sessions/conversation-view/bubble/message-copy'
import type { MessageMenuAction } from '@/sessions/conversation-view/bubble/message-menu'
import { useMessageActions } from '@/sessions/conversation-view/bubble/use-message-actions'
import { clientIdOf } from '@/sessions/conversation-view/list/item-client-ids'
import type { MessagePartProps } from '@/sessions/conversation-view/message-parts'
import { isShareableMessage } from '@/sessions/share-image/selection/shareable-message'
import type { PullDownMenuAction } from '@/ui/menus/pull-down-menu-action'
import { CompanionMessageActions } from './companion-message-actions'
import { useTalk } from './talk-context'

/**
 * The client id is required because threads are looked up by it. Below in message-parts.tsx asks
 * the same question, so the menu entry and the thread summary agree on which messages qualify.
 */
export const mayCarryThread = ({ kind, systemCardType, isStreaming, source }: NormalizedMessage): boolean =>
  (kind === 'user' || kind === 'assistant') && !systemCardType && !isStreaming && Boolean(source.clientId)

/**
 * Endings of translation keys: 'copied' leads to message.renderer.copyStateCopied.
 */
const COPY_TEXTS = { idle: 'Copy', copying: 'Copying', copied: 'Copied', failed: 'Failed' }

/** Under what the user and the companion said; nothing under words that are still coming. */
export function MessageButtons(props: MessagePartProps) {
  // Checked in a component above Buttons so that its hooks run only for messages that get buttons.
  const { kind, isStreaming } = props.message
  return (kind === 'user' || kind === 'assistant') && !isStreaming ? <Buttons {...props} /> : null
}

function Buttons({ message, actions }: MessagePartProps) {
  const { t, language } = useTranslation()
  const { threads, quote } = useTalk()
  const { menu, run } = useMessageActions(message, actions)
  // A body with encoded quotes holds marker lines, which are taken out so that they do not land in
  // the copied text.
  const [copyState, copy] = useCopyText(message.quotesEncoded ? stripChatQuoteMarkerLines(message.body) : message.body)
  const { onEnterShareSelection, messageActionsLocked = false } = actions
  const clientId = clientIdOf(message)
  const time = readMoment(message.createdAt)
  // A blank body loses both the copy button and the copy entry in the menu.
  const canCopy = message.body.trim() !== ''
  const copying = copyState === 'copying'
  // The order here is the order in the menu. Conditions that fail leave false or undefined behind,
  // which the filter for objects removes before drawing. The reply comes from the general menu, so
  // messageActionsLocked disables its button too. The time is an entry for reading only and
  // therefore always disabled.
  const entries: (PullDownMenuAction | false | undefined)[] = [
    threads &&
      mayCarryThread(message) && {
        ...{ id: 'thread', disabled: threads.busy },
        title: t(`groupChat.thread.${threads.threads.has(clientId) ? 'open' : 'create'}`),
      },
    canCopy && { id: 'copy', title: t(`message.renderer.copyState${COPY_TEXTS[copyState]}`), disabled: copying },
    onEnterShareSelection !== undefined &&
      isShareableMessage(message) && { id: 'share', title: t('session.shareImage.shareMessage') },
    ...menu.map(({ id, label, destructive }) => ({ id, title: label, destructive, disabled: messageActionsLocked })),
    time !== null && { id: 'time', title: formatPresentationTime(new Date(time), language), disabled: true },
  ]
  // 'add-to-chat' has to be caught before the last branch, so that a reply goes to the talk's own
  // quote and not to the general run.
  const choose = (id: string) => {
    if (id === 'thread') threads?.open(message)
    else if (id === 'add-to-chat') quote(message)
    else if (id === 'copy') copy()
    else if (id === 'share') onEnterShareSelection?.(clientId)
    else run(id as MessageMenuAction)
  }
  return (
    <CompanionMessageActions
      user={message.kind === 'user'}
      copied={copyState === 'copied'}
      copying={copying}
      disabled={false}
      onCopy={canCopy ? copy : undefined}
      actions={entries.filter((entry) => typeof entry === 'object')}
      onAction={choose}
    />
  )
}
