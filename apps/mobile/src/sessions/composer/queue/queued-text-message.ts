/*
 * Builds the complete queue entry for one message out of the session's settings, the typed text
 * and its extras. Text, attachments and marks are written twice, once as JSON in
 * `persistedContent` and once in `chatMessage`, and the turn settings appear both at the top and
 * in `createOpts`. Shared objects are spread into both places so that the copies agree. The entry
 * is a snapshot: later changes to the session do not reach it.
 */
import type { OpenRecord, QueuedTextMessage } from 'tamber-shared/records'
import { i18n } from '@/i18n/i18n'
import { isClassicalLocale } from '@/i18n/locales'
import { randomUuid } from '@/platform/device/crypto'
import {
  buildAttachmentPersistFileRefs,
  buildAttachmentPersistImageRefs,
  type MobileAttachment,
} from '../../outbox/attachments/attachment-record'
import { permissionModeOrAsk } from '../../session-screen/settings/permission-mode'
import type { SentPastedTextRange, SentTextRange } from '../document/sent-text-ranges'
import type { ChatReplyQuote } from '../quotes/chat-reply-quote'
import { currentClassicalStyle } from './classical-reply-style'

export interface QueuedTextMessageOptions {
  attachments?: readonly MobileAttachment[]
  quotesEncoded?: boolean
  pastedTextRanges?: readonly SentPastedTextRange[]
  slashCommandRanges?: readonly SentTextRange[]
  agentReferences?: readonly OpenRecord[]
  replyQuote?: ChatReplyQuote
  planMode?: boolean
}

const text = (value: unknown) => (typeof value === 'string' ? value : '')
/**
 * Leaves the key out altogether for an empty list or a falsy value: `unlessEmpty('files', [])`
 * gives `{}`, not `{ files: [] }`.
 */
const unlessEmpty = <Key extends string, Value>(key: Key, value: Value): Partial<Record<Key, Value>> =>
  (Array.isArray(value) ? value.length > 0 : value) ? ({ [key]: value } as Record<Key, Value>) : {}

/** One input for a session's queue, with everything that its host needs to run the turn as the session is set now. */
export function buildQueuedTextMessage(
  session: OpenRecord,
  input: string,
  createdAt: Date = new Date(),
  clientId: string = randomUuid(),
  options: QueuedTextMessageOptions = {},
): QueuedTextMessage {
  // The ranges in `options` are passed on without being shifted, so they have to fit the trimmed
  // text: in "  /run" the command starts at 2, in the stored "/run" at 0.
  const content = input.trim()
  const { quotesEncoded, slashCommandRanges, pastedTextRanges = [], replyQuote, attachments = [] } = options
  const agentReferences = [...(options.agentReferences ?? [])]
  const images = buildAttachmentPersistImageRefs(attachments)
  const files = buildAttachmentPersistFileRefs(attachments)
  // An empty `slashCommandRanges` is kept, unlike empty pasted ranges, so a reader can tell "no
  // commands" from "not stated".
  const marks = {
    ...(quotesEncoded && { quotesEncoded: true }),
    ...unlessEmpty('pastedTextRanges', pastedTextRanges),
    ...(slashCommandRanges && { slashCommandRanges }),
  }
  // Settings that are missing or not strings become '', so these members are present in both
  // copies.
  const turn = {
    workingDir: text(session.workingDir),
    model: text(session.model),
    effort: text(session.effort),
    permissionMode: permissionModeOrAsk(session.permissionMode),
  }
  // Read once, so that the stored language and the choice to add `classicalStyle` rest on the same
  // value. The style comes from memory, with no wait for storage.
  const uiLanguage = i18n.language
  // The same `clientId` goes on the entry and its `chatMessage`. In `createOpts`, an agent kind
  // other than 'codex' or 'pi' becomes 'claude-code'. `planMode` and `fastMode` are left out only
  // when undefined, so an explicit false still reaches the host, while empty resume, provider and
  // remote host ids are omitted.
  return {
    clientId,
    text: content,
    uiLanguage,
    ...(isClassicalLocale(uiLanguage) && { classicalStyle: currentClassicalStyle() }),
    persistedContent: JSON.stringify({
      text: content,
      images,
      files,
      ...marks,
      ...unlessEmpty('agentReferences', agentReferences),
      ...(replyQuote && { replyQuote }),
    }),
    ...unlessEmpty('files', [...attachments]),
    ...unlessEmpty('agentReferences', agentReferences),
    ...turn,
    chatMessage: {
      clientId,
      role: 'user',
      content,
      ...unlessEmpty('images', images),
      ...unlessEmpty('files', files),
      ...marks,
      isStreaming: false,
      createdAt: createdAt.toISOString(),
    },
    createOpts: {
      agentKind: session.agentKind === 'codex' || session.agentKind === 'pi' ? session.agentKind : 'claude-code',
      ...(options.planMode !== undefined && { planMode: options.planMode }),
      ...turn,
      ...(session.fastMode !== undefined && { fastMode: session.fastMode }),
      displayReasoning: 'summarized',
      ...unlessEmpty('resumeSessionId', text(session.sdkSessionId)),
      ...unlessEmpty('providerId', text(session.providerId)),
      ...unlessEmpty('remoteHostId', text(session.remoteHostId)),
    },
  }
}
