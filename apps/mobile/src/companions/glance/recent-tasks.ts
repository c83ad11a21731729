import type { OpenRecord } from 'tamber-shared/records'
import { getSessionListActivityAt } from '@/labels/tasks/session-times'
import { taskTeammateId } from '@/labels/tasks/teammate-task'
import { asRecord, readFitting, readMoment, readName, readText } from '@/lib/read-record'
import type { RememberedCompanions } from './remembered-companions'

const MAX_TASKS = 30

export interface CompanionTask {
  id: string
  title: string
  deviceId: string
  /** Another text whenever something of the task has changed. */
  updatedAt: string
}

interface Listed {
  /** What the phone knows of all computers. */
  sessions: readonly OpenRecord[]
  /** What single computers have said since, by their id. */
  answers: ReadonlyMap<string, readonly OpenRecord[]>
  /** The companion whose tasks are wanted. */
  companion: { key: string; keyOf: RememberedCompanions['keyOf'] }
  /** The conversation beside which they are shown. */
  except: string
}

/** The sessions that a computer lists, each with the computer's id; what can't be read is left out. */
export const readListedSessions = (reply: unknown, deviceId: string): OpenRecord[] =>
  readFitting(reply, (entry) => {
    const record = asRecord(entry)
    return record && readName(record.id) ? ({ ...record, deviceLinkDeviceId: deviceId } as OpenRecord) : null
  })

/** What a companion has worked on lately, the latest first. */
export function recentCompanionTasks({ sessions, answers, companion, except }: Listed): CompanionTask[] {
  const deviceOf = (session: OpenRecord) => readName(session.deviceLinkDeviceId) ?? ''
  const isOwn = (session: OpenRecord) => {
    const botId = taskTeammateId(session)
    if (!botId || session.id === except || session.brumeRole === 'worker') return false
    if (session.status !== 'active' && session.status !== 'archived') return false
    return companion.keyOf(botId, deviceOf(session)) === companion.key
  }
  const listed = [...sessions.filter((session) => !answers.has(deviceOf(session))), ...[...answers.values()].flat()]
  const timeOf = (session: OpenRecord) => readMoment(getSessionListActivityAt(session)) ?? 0
  return listed
    .filter(isOwn)
    .sort((a, b) => timeOf(b) - timeOf(a))
    .slice(0, MAX_TASKS)
    .map((session) => ({
      id: String(session.id),
      title: readText(session.title)?.trim() ?? '',
      deviceId: deviceOf(session),
      updatedAt: readText(session.updatedAt) ?? '',
    }))
}
