import { asRecord, readFitting, readName, readText, type UnknownRecord } from '@/lib/read-record'

/** A way in which people reach a companion from a messaging service. */
export interface ChannelConnection {
  id: string
  service: string
  channel: string
  username: string
}
/** One chat of such a connection, with the task that answers it. */
export interface ChannelLane {
  sessionId: string
  name: string
  chatId: string
}

export const LIST_CONNECTIONS = 'channels.im.list'
export const LIST_LANES = 'channels.im.listLanes'

/** What the computer answers to an operation; null when it refuses or talks nonsense. */
export function channelAnswer(reply: unknown): UnknownRecord | null {
  const result = asRecord(asRecord(reply)?.result)
  return result?.ok === true ? (asRecord(result.value) ?? {}) : null
}

export function canListChannels(answer: UnknownRecord | null): boolean {
  const ops = Array.isArray(answer?.ops) ? answer.ops : []
  return [LIST_CONNECTIONS, LIST_LANES].every((op) => ops.includes(op))
}

export const connectionsOf = (answer: UnknownRecord | null, botId: string): ChannelConnection[] =>
  readFitting(answer?.connections, (value) => {
    const record = asRecord(value)
    const id = readName(record?.id)
    if (!id || record?.botId !== botId) return null
    const username = readText(asRecord(record.identity)?.username) ?? ''
    return { id, service: readText(record.service) ?? '', channel: readText(record.channel) ?? '', username }
  })

export const lanesOf = (answer: UnknownRecord | null): ChannelLane[] =>
  readFitting(answer?.lanes, (value) => {
    const record = asRecord(value)
    const sessionId = readName(record?.sessionId)
    return sessionId ? { sessionId, name: readText(record?.name) ?? '', chatId: readText(record?.chatId) ?? '' } : null
  })
