import type { QueuedTextMessage } from 'tamber-shared/records'
import { i18n } from '@/i18n/i18n'
import { WordedError } from '@/lib/coded-error'
import { buildQueuedTextMessage } from '../../composer/queue/queued-text-message'
import { readChatReplyQuote } from '../../composer/quotes/chat-reply-quote'
import type { RemoteSession } from '../../store/remote-session'
import { outboxItemAttachments } from '../records/outbox-item'
import type { OutboxRecord } from '../records/outbox-record'

/** The message of a record, for the session as its computer has it now and the permissions that held at the send. */
export function buildOutboxMessage(record: OutboxRecord, session: RemoteSession | null): QueuedTextMessage {
  const { item, createdAt, template } = record
  if (!session?.workingDir) throw new WordedError(i18n.t('session.screen.missingWorkingDir'))
  const replyQuote = readChatReplyQuote(item.replyQuote)
  const built = buildQueuedTextMessage(
    { ...session, permissionMode: item.permissionModeAtSend },
    item.text,
    new Date(createdAt),
    item.clientId,
    {
      attachments: outboxItemAttachments(item),
      planMode: item.planModeAtSend,
      quotesEncoded: item.quotesEncoded,
      agentReferences: item.agentReferences,
      pastedTextRanges: item.pastedTextRanges,
      slashCommandRanges: item.slashCommandRanges,
      ...(replyQuote && { replyQuote }),
    },
  )
  // What the user wrote and attached stays what it is, whatever the template says.
  const { files, persistedContent, chatMessage } = built
  const message = { ...built, ...template, persistedContent, chatMessage, ...(files && { files }) }
  return item.sessionRefs?.length ? { ...message, sessionRefs: item.sessionRefs } : message
}
