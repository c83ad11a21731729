/*
 * Checks an unknown value field by field and builds a slim session record from it, or gives null
 * when the id, the creation time or the status cannot be read. Long texts are cut and many
 * unreadable fields get a default or are left out, so a damaged field need not cost the row.
 */
import type { SessionRecord } from 'tamber-shared/records'
import { normalizeRemoteMoney } from 'tamber-shared/remote-money'
import { normalizeTaskTags } from '@/labels/tasks/task-tags'
import { asRecord, readName, readNumber, readOneOf, readText, type UnknownRecord } from '@/lib/read-record'
import { mobileAgentVendor } from '@/models/agents/agent-names'
import { parseTaskCompanion, parseTaskTeammate } from '../tasks/task-teammates'

export const MAX_CACHED_HOME_TEXT_CHARS = 240

/**
 * A title of 300 characters keeps its first 240. Where no text can be read the result is
 * undefined, which becomes a default or leaves the field out.
 */
const cut = (value: unknown): string | undefined => readText(value)?.slice(0, MAX_CACHED_HOME_TEXT_CHARS)
/**
 * False and absent come to the same here: both give undefined, and the field is dropped from the
 * record.
 */
const flag = (value: unknown) => (value === true ? true : undefined)

/** What a row of the home needs of a session, null for a record of which no row can be made. Reads its own form too. */
export function cachedHomeSession(value: unknown): SessionRecord | null {
  const row = asRecord(value)
  const id = readName(row?.id)
  const createdAt = readName(row?.createdAt)
  const status = readOneOf(row?.status, ['active', 'archived'])
  if (!row || !id || !createdAt || !status || row.brumeRole === 'worker') return null
  const { brumeRole } = row
  // A role that is no text, say 7, refuses the whole record. Dropped like other fields, it would
  // let the session pass for one without a role.
  if (brumeRole != null && typeof brumeRole !== 'string') return null
  return present({
    tags: Array.isArray(row.tags) ? normalizeTaskTags(row.tags) : undefined,
    id,
    userId: readText(row.userId) ?? '',
    title: cut(row.title) ?? '',
    workingDir: cut(row.workingDir) ?? null,
    workspaceKind: row.workspaceKind === 'dialogue' ? 'dialogue' : 'project',
    model: cut(row.model) ?? '',
    effort: readText(row.effort) ?? '',
    permissionMode: readText(row.permissionMode) ?? '',
    fastMode: row.fastMode === 'ultrafast' ? 'ultrafast' : row.fastMode === true,
    status,
    agentKind: mobileAgentVendor(row.agentKind),
    userSendAt: readText(row.userSendAt),
    lastActivityAt: readText(row.lastActivityAt),
    createdAt,
    updatedAt: readText(row.updatedAt) ?? createdAt,
    projectDir: row.projectDir === null ? null : (readText(row.projectDir) ?? undefined),
    worktreePath: cut(row.worktreePath),
    totalTokenUsage: readNumber(row.totalTokenUsage) ?? undefined,
    totalCostUsd: readNumber(row.totalCostUsd) ?? undefined,
    totalMoney: normalizeRemoteMoney(row.totalMoney) ?? undefined,
    remoteHostId: readText(row.remoteHostId) ?? undefined,
    // Null says that it is of no special kind; without it the session would have to be looked up before it opens.
    source: row.source === null ? null : (readText(row.source) ?? undefined),
    companion: parseTaskCompanion(row.companion),
    taskTeammate: parseTaskTeammate(row.taskTeammate),
    brumeRole: readName(brumeRole) ?? undefined,
    pinnedAt: readText(row.pinnedAt) ?? undefined,
    preview: cut(row.preview),
    hasDraft: flag(row.hasDraft),
    hasPausedQueue: flag(row.hasPausedQueue),
    composerDraft: flag(row.composerDraft),
  }) as SessionRecord
}

/**
 * Null stays and undefined goes: for projectDir and source, null is an answer of its own, while a
 * missing key says that nothing is known.
 */
const present = (record: UnknownRecord): UnknownRecord =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined))
