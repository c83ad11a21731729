import { asRecord, readInteger, readName, readOneOf, readText } from '@/lib/read-record'

/** What a message between two bots says of itself in the conversation of one of them. */
export interface BotDirectMessageMeta {
  v: 1
  threadId: string
  /** The bot in whose conversation the message shows. */
  viewerBotId: string
  peerBotId: string
  peerBotName: string
  direction: 'sent' | 'received'
  sequence: number
  preview: string
}

export function readBotDirectMessageMeta(value: unknown): BotDirectMessageMeta | null {
  const record = asRecord(value)
  const threadId = readName(record?.threadId)
  const viewerBotId = readName(record?.viewerBotId)
  const peerBotId = readName(record?.peerBotId)
  const peerBotName = readText(record?.peerBotName)
  const direction = readOneOf(record?.direction, ['sent', 'received'])
  const sequence = readInteger(record?.sequence, 1)
  const preview = readText(record?.preview)
  if (record?.v !== 1 || !threadId || !viewerBotId || !peerBotId || !direction) return null
  if (peerBotName === null || sequence === null || preview === null) return null
  return { v: 1, threadId, viewerBotId, peerBotId, peerBotName, direction, sequence, preview }
}
