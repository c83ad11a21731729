import type { OpenRecord } from 'tamber-shared/records'
import { asRecord, readName } from '@/lib/read-record'

/** A companion's own work that belongs into the lists, unlike the conversations that it is made of. */
export function isTeammateTask(session: OpenRecord): boolean {
  const companion = asRecord(session.companion)
  if (session.source !== 'bot' || !companion || !readName(companion.id)) return false
  return companion.role === 'routine' || companion.role === 'channel'
}

/** Who began a task, or works on it by itself; null where that is the user. */
export const taskTeammateId = (session: OpenRecord): string | null =>
  readName(asRecord(session.taskTeammate)?.id) ??
  (isTeammateTask(session) ? readName(asRecord(session.companion)?.id) : null)

/** The companion that everybody has. */
export const DEFAULT_TEAMMATE_ID = 'zephyn-default'
export const DEFAULT_TEAMMATE_KEY = JSON.stringify(['teammate', 'zephyn'])
const NONE: ReadonlySet<string> = new Set()

/** A companion is the same on every computer; any other bot lives on one of them. */
export function taskTeammateKey(
  botId: string,
  deviceId: string,
  companions: ReadonlySet<string>,
  defaults: ReadonlySet<string> = NONE,
): string {
  if (botId === DEFAULT_TEAMMATE_ID || defaults.has(botId)) return DEFAULT_TEAMMATE_KEY
  return JSON.stringify([companions.has(botId) ? 'companion' : deviceId, botId])
}
