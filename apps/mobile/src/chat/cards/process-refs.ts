/*
 * Reads the reference that leads from a bot's message to the work behind it, from a card or from a
 * plain record. Four ids are required and one unusable id voids the whole reference, whereas an
 * unusable device id or duration is just left out. The card reader only unwraps the block and uses
 * the same parser.
 */
import { readCardData } from 'tamber-shared/bot-groups/card-block'
import { CARD_KINDS } from 'tamber-shared/bot-groups/card-kinds'
import type { BotGroupProcessRef } from 'tamber-shared/bot-groups/chat-data'
import { asRecord, readName, readNumber } from '@/lib/read-record'

const MAX_ID = 500

/** Where the work behind a bot's message can be read. */
export function parseBotGroupProcessRef(value: unknown): BotGroupProcessRef | null {
  const record = asRecord(value)
  const id = (name: string) => readName(record?.[name], MAX_ID)
  const [groupId, executionId, sessionId, clientId] = [
    id('groupId'),
    id('executionId'),
    id('sessionId'),
    id('clientId'),
  ]
  if (!groupId || !executionId || !sessionId || !clientId) return null
  const deviceId = id('deviceId')
  // A duration of 0 is kept, which is why it is compared with null below.
  const durationMs = readNumber(record?.durationMs, 0)
  return {
    ...{ groupId, executionId, sessionId, clientId },
    ...(deviceId && { deviceId }),
    ...(durationMs !== null && { durationMs }),
  }
}
export const readBotGroupProcessCard = (block: unknown): BotGroupProcessRef | null =>
  parseBotGroupProcessRef(readCardData(block, CARD_KINDS.workRecord))
