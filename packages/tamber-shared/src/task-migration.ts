/*
 * Turns an unknown value into one of the typed migration requests or throws a single error code.
 * The exported parser hands records to `readRequest`, which picks the rules by `action` and
 * returns null on the first field that doesn't fit. Small predicates below check ids, paths,
 * counts and file entries. They hold no state and don't throw, so the one throw in the parser
 * covers every refusal.
 */
import { isRecord, type PlainRecord } from './is-record.ts'

/** Moves a task to another project directory, or copies it with its files to another computer. */
export const TASK_MIGRATION_CHANNEL = 'tamber:task-copy'
export const TASK_MIGRATION_LOCAL_CHANNEL = 'task-copy:request'
export const TASK_MIGRATION_MAX_FILES = 500_000
export const TASK_MIGRATION_ESTIMATE_TIMEOUT_MS = 180_000
export const TASK_MIGRATION_RECEIVE_TIMEOUT_MS = 1_800_000
export const TASK_MIGRATION_MAX_TRANSCRIPTS = 256

export type TaskMigrationRequest =
  | { action: 'caps' }
  | { action: 'move-project'; sessionId: string; workingDir: string | null }
  | { action: 'preflight'; targetProject: string | null; resources: PlainRecord }
  | { action: 'status' | 'retry' | 'cancel' | 'estimate'; sessionId: string }
  | { action: 'start'; sessionId: string; targetDeviceId: string; targetProject?: string | null }
  | { action: 'receipt'; id: string; sourceSessionId: string }
  | { action: 'receive'; id: string; sourceSessionId: string; targetProject: string | null; files: PlainRecord }

/**
 * These counts must all be present. `transcriptBytes` is left out of the list because
 * `areResources` lets it be missing.
 */
const RESOURCE_COUNTS = [
  'transferBytes',
  'unpackedBytes',
  'contextBytes',
  'manifestBytes',
  'repositoryBytes',
  'entries',
]

export function parseTaskMigrationRequest(value: unknown): TaskMigrationRequest {
  const request = isRecord(value) ? readRequest(value) : null
  if (!request) throw new Error('MIGRATION_INVALID_REQUEST')
  return request
}

/**
 * Each result is built from the fields that its action names, so other top-level keys are dropped.
 * `resources` and `files` are passed on as the same objects, including keys that the checks don't
 * look at.
 */
function readRequest(request: PlainRecord): TaskMigrationRequest | null {
  const { action, sessionId, id, sourceSessionId, targetDeviceId, targetProject, workingDir, resources, files } =
    request
  // A target may be left out. `move-project` calls `isProjectPath` directly instead, so there the
  // caller must say null or a path.
  const isTarget = (target: unknown): target is string | null | undefined =>
    target === undefined || isProjectPath(target)
  switch (action) {
    case 'caps':
      return { action }
    case 'move-project':
      return isId(sessionId) && isProjectPath(workingDir) ? { action, sessionId, workingDir } : null
    case 'preflight':
      if (!isTarget(targetProject) || !areResources(resources)) return null
      return { action, targetProject: targetProject ?? null, resources }
    case 'status':
    case 'retry':
    case 'cancel':
    case 'estimate':
      return isId(sessionId) ? { action, sessionId } : null
    case 'start':
      if (!isId(sessionId) || !isId(targetDeviceId) || !isTarget(targetProject)) return null
      // Keeps a missing target apart from null: spreading `false` adds no key. `preflight` and
      // `receive` turn a missing target into null instead.
      return { action, sessionId, targetDeviceId, ...(targetProject !== undefined && { targetProject }) }
    case 'receipt':
      return isTransferId(id) && isId(sourceSessionId) ? { action, id, sourceSessionId } : null
    case 'receive':
      if (!isTransferId(id) || !isId(sourceSessionId) || !isTarget(targetProject) || !areFiles(files)) return null
      return { action, id, sourceSessionId, targetProject: targetProject ?? null, files }
    default:
      return null
  }
}

const isId = (value: unknown): value is string => typeof value === 'string' && /^[a-zA-Z0-9_-]{1,128}$/.test(value)
/**
 * Capitals are refused, not lowered, so an id has one spelling on both computers.
 */
const isTransferId = (value: unknown): value is string => typeof value === 'string' && /^[a-f0-9-]{36}$/.test(value)
/**
 * Refuses fractions, NaN, numeric strings and integers too large to be exact. Zero fails too, so
 * an empty file can't be listed.
 */
const isSize = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0
const isCount = (value: unknown): boolean => value === 0 || isSize(value)

/**
 * Null counts as a valid answer here, while an empty string doesn't.
 */
function isProjectPath(value: unknown): value is string | null {
  if (value === null) return true
  return typeof value === 'string' && value.length > 0 && value.length <= 4096 && !value.includes('\0')
}

function areResources(value: unknown): value is PlainRecord {
  if (!isRecord(value) || !RESOURCE_COUNTS.every((name) => isCount(value[name]))) return false
  return value.transcriptBytes === undefined || isCount(value.transcriptBytes)
}

function areFiles(value: unknown): value is PlainRecord {
  if (!isRecord(value)) return false
  // The defaults stand in only for a missing list; null reaches the array checks and is refused.
  const { session, workspace, manifest, repository, additionalWorkspaces = [], transcripts = [] } = value
  if (!Array.isArray(additionalWorkspaces) || !additionalWorkspaces.every(isRecord)) return false
  if (!Array.isArray(transcripts) || transcripts.length > TASK_MIGRATION_MAX_TRANSCRIPTS) return false
  // An additional workspace without its `workspace` file puts undefined into this list, which
  // fails the check below.
  const required = [
    session,
    workspace,
    manifest,
    ...additionalWorkspaces.map((other) => other.workspace),
    ...transcripts,
  ]
  // Only undefined is filtered out of these, so a repository given as null makes the whole request
  // invalid.
  const optional = [repository, ...additionalWorkspaces.map((other) => other.repository)]
  return [...required, ...optional.filter((file) => file !== undefined)].every(isFileEntry)
}

/** A file in one part or several; their sizes must make up the whole, or a cut file would pass as complete. */
function isFileEntry(value: unknown): boolean {
  if (!isRecord(value) || !isSize(value.size)) return false
  // An entry without `parts` is its own single part and must then carry `ref` and `sha256` itself.
  // With `parts`, only the parts need them.
  const parts = value.parts === undefined ? [value] : value.parts
  if (!Array.isArray(parts) || parts.length === 0 || !parts.every(isFilePart)) return false
  // Two parts of 10 bytes fit a size of 20, but not one of 21.
  return parts.reduce((total, part) => total + part.size, 0) === value.size
}

function isFilePart(value: unknown): value is { size: number } {
  if (!isRecord(value)) return false
  const { ref, size, sha256 } = value
  const isRef = typeof ref === 'string' && ref.length <= 16_384
  return isRef && isSize(size) && typeof sha256 === 'string' && /^[a-f0-9]{64}$/.test(sha256)
}
