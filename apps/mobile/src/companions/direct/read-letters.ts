import { asRecord, readFitting, readMoment, readName, readText } from '@/lib/read-record'
import { readBotDirectMessageMeta } from '@/sessions/presentation/messages/bot-direct-message-meta'

/** What one companion wrote to another, as one of the two sees it. */
export interface CompanionLetter {
  id: string
  text: string
  isOwn: boolean
  peerBotId: string
  peerName: string
  at: number | null
}

/** The answer of a computer, newest first, turned into the order in which people read. */
export const readLetters = (rows: unknown): CompanionLetter[] =>
  readFitting(rows, (value) => {
    const row = asRecord(value)
    const id = readName(row?.id)
    const text = readText(row?.content) ?? readText(asRecord(row?.content)?.text)
    const meta = readBotDirectMessageMeta(asRecord(row?.agentMeta)?.botDirectMessage)
    if (!row || !id || text === null || !meta) return null
    const { direction, peerBotId, peerBotName: peerName } = meta
    return { id, text, isOwn: direction === 'sent', peerBotId, peerName, at: readMoment(row.createdAt) }
  }).reverse()
