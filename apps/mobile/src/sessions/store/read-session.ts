import type { SessionRecord } from 'tamber-shared/records'
import { asRecord, readMoment, readName, readOneOf, readText } from '@/lib/read-record'

/** Members that are read as text wherever a task is listed. */
const TEXTS = [
  ...['source', 'workingDir', 'worktreePath', 'workspaceKind', 'remoteHostId', 'agentKind', 'model', 'brumeRole'],
  ...['projectDir', 'providerId', 'parentSessionId'],
  ...['pinnedAt', 'userSendAt', 'lastActivityAt', 'clearedAt', 'preview'],
]

/** A task as a computer lists it, or null. What makes no sense is left out of it, so that it costs no other task. */
export function readSession(value: unknown): SessionRecord | null {
  const record = asRecord(value)
  if (!record || !readName(record.id)) return null
  const wrong = TEXTS.filter((name) => record[name] != null && typeof record[name] !== 'string')
  const known = {
    title: readText(record.title) ?? '',
    status: readOneOf(record.status, ['active', 'archived', 'deleted']) ?? 'active',
    createdAt: readMoment(record.createdAt) === null ? '' : record.createdAt,
    updatedAt: readMoment(record.updatedAt) === null ? '' : record.updatedAt,
  }
  const isWhole = wrong.length === 0 && Object.entries(known).every(([name, member]) => record[name] === member)
  if (isWhole) return record as unknown as SessionRecord
  return { ...record, ...Object.fromEntries(wrong.map((name) => [name, null])), ...known } as unknown as SessionRecord
}
