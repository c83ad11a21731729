import type { MessageRow } from 'tamber-shared/records'
import { readText } from '@/lib/read-record'

/** What a companion says to itself or to others of its kind; only words for a group are meant for people. */
export function isPrivateReply({ role, agentMeta }: Pick<MessageRow, 'role' | 'agentMeta'>): boolean {
  if (role !== 'assistant' || agentMeta?.botPrivateReply !== true) return false
  if (agentMeta.systemCardType || agentMeta.botCollaboration || agentMeta.botDirectMessage) return false
  return agentMeta.botGroupLane !== true && !readText(agentMeta.replyToClientId)?.startsWith('bot-group:')
}
