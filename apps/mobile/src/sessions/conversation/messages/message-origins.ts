/*
 * Reads from a row's agentMeta who or what sent the message: another session or bot, a schedule, a
 * device, a plugin, a task author or a messaging platform. The metadata is untyped, so each reader
 * checks what it finds and leaves out members that it cannot fill. Most results are objects meant
 * to be spread into a message, where an empty object adds nothing. Long texts from outside are cut
 * to fixed lengths.
 */
import { cutUnits } from 'tamber-shared/cut-text'
import type { MessageRow } from 'tamber-shared/records'
import { asRecord, readFitting, readName, readText } from '@/lib/read-record'
import {
  isHookSchedulerOrigin,
  isMobileImPlatform,
  readMessageSourceDevice,
  readMessageSourcePlugin,
  sanitizeSourceName,
} from '../../presentation/messages/message-source'
import type { HookSource, MessageSourceMembers, NormalizedMessage } from './normalized-message'

const MAX_AUTHOR_LENGTH = 128
const MAX_USER_TEXT_LENGTH = 20_000
const MAX_CHANNEL_LENGTH = 160
const MAX_THREAD_ENTRIES = 20
const MAX_THREAD_TEXT_LENGTH = 4_000

const metaOf = (row: MessageRow) => asRecord(row.agentMeta)

/** The session or bot that sent a message. */
export function readSessionOrigin(row: MessageRow): Pick<NormalizedMessage, 'sessionOrigin'> {
  const origin = asRecord(metaOf(row)?.origin)
  if (origin?.kind !== 'session' && origin?.kind !== 'brume') return {}
  const senderSessionId = readName(origin.senderSessionId)?.trim()
  // A session origin without a sender id still gives an empty sessionOrigin, so the message
  // remains marked as sent by a session. A brume origin without one gives nothing.
  if (!senderSessionId) return origin.kind === 'session' ? { sessionOrigin: {} } : {}
  if (origin.kind === 'brume') return { sessionOrigin: { senderSessionId } }
  const senderSessionTitle = readName(origin.senderSessionTitle)?.trim()
  const botId = readName(origin.senderBotId)?.trim()
  // The bot's id stands in for a missing or blank name: id "b7" with name " " gives "b7". Without
  // an id, a bot name is ignored.
  const senderBotName = botId && (readText(origin.senderBotName)?.trim() || botId)
  return {
    sessionOrigin: {
      senderSessionId,
      ...(senderSessionTitle && { senderSessionTitle }),
      ...(senderBotName && { senderBotName }),
    },
  }
}

export function readAutomationOrigin(row: MessageRow): Pick<NormalizedMessage, 'automationOrigin'> {
  const origin = asRecord(metaOf(row)?.origin)
  if (origin?.kind !== 'scheduler' || isHookSchedulerOrigin(origin)) return {}
  const scheduleId = readName(origin.scheduleId)
  const scheduleName = readName(origin.scheduleName)
  // A schedule name is kept only beside an id. Without the id the empty automationOrigin still
  // marks the message as automated.
  return { automationOrigin: scheduleId ? { scheduleId, ...(scheduleName && { scheduleName }) } : {} }
}

export function sharedTaskAuthorName(row: MessageRow): string | undefined {
  const name = readText(asRecord(metaOf(row)?.sharedTaskAuthor)?.displayName)
  return name === null ? undefined : cutUnits(name, MAX_AUTHOR_LENGTH)
}

function sharedTaskAuthorId(row: MessageRow, field: 'memberId' | 'accountId'): string | undefined {
  const id = readText(asRecord(metaOf(row)?.sharedTaskAuthor)?.[field])?.trim()
  return id ? cutUnits(id, MAX_AUTHOR_LENGTH) : undefined
}

/** Who or what sent a message, where that is not the session's owner at the computer. */
export function readMessageSourceFields(row: MessageRow): MessageSourceMembers {
  const sourceDevice = readMessageSourceDevice(metaOf(row))
  const sourcePlugin = readMessageSourcePlugin(metaOf(row))
  const sharedAuthorName = sanitizeSourceName(sharedTaskAuthorName(row))
  // The member id is kept only with a usable author name, while the account id below stands on its
  // own.
  const sharedAuthorMemberId = sharedAuthorName && sharedTaskAuthorId(row, 'memberId')
  const sharedAuthorAccountId = sharedTaskAuthorId(row, 'accountId')
  return {
    ...(sourceDevice && { sourceDevice }),
    ...(sourcePlugin && { sourcePlugin }),
    ...(sharedAuthorName && { sharedAuthorName }),
    ...(sharedAuthorMemberId && { sharedAuthorMemberId }),
    ...(sharedAuthorAccountId && { sharedAuthorAccountId }),
  }
}

/** A message from a messaging platform, with what stood around it there. */
export function readHookSource(row: MessageRow, fallbackText: string): { hookSource?: HookSource } {
  // The hookSource record is consulted only when imSource gives none; the two are not merged.
  const source = asRecord(metaOf(row)?.imSource) ?? asRecord(metaOf(row)?.hookSource)
  if (!source || !isMobileImPlatform(source.im)) return {}
  const channelName = readName(source.channelName)
  // The list is cut to its first 20 entries before their contents are checked, so an entry without
  // an author or text still uses up a place.
  const context = Array.isArray(source.threadContext) ? source.threadContext.slice(0, MAX_THREAD_ENTRIES) : []
  const threadContext = readFitting(context, (value) => {
    const entry = asRecord(value)
    const author = readName(entry?.author)
    const text = readName(entry?.text)
    if (!author || !text) return null
    const said = { author: cutUnits(author, MAX_AUTHOR_LENGTH), text: cutUnits(text, MAX_THREAD_TEXT_LENGTH) }
    return { ...said, ...(entry?.isBot === true && { isBot: true as const }) }
  })
  return {
    hookSource: {
      im: source.im,
      userText: cutUnits(readText(source.userText) ?? fallbackText, MAX_USER_TEXT_LENGTH),
      userTextContent: source.contentFormat === 'user-text',
      ...(channelName && { channelName: cutUnits(channelName, MAX_CHANNEL_LENGTH) }),
      ...(threadContext.length > 0 && { threadContext }),
    },
  }
}
