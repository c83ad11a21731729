/*
 * Applies the filters of a search request to the hits in an answer, on the phone, and tells
 * whether an answer reaches outside the folders asked for. Folders on both sides are brought into
 * one form before they are compared, and times are read as milliseconds. The checks for a hidden
 * session and for the last activity are exported because merging and sorting need the same
 * answers.
 */
import type { OpenRecord } from 'tamber-shared/records'
import { normalizeAliasPath } from '@/labels/projects/project-aliases'
import { isWindowsPath } from '@/labels/projects/project-order-keys'
import { isZephynMakeSource, ZEPHYN_MAKE_ENABLED } from '@/labels/tasks/make-feature'
import { readText } from '@/lib/read-record'
import { mobileAgentVendor } from '@/models/agents/agent-names'
import { lastActivityCutOff } from '../preferences/home-filters'
import type { ConversationSearchRequest, ConversationSearchResponse, ConversationSearchResult } from './search-types'

/** The form in which the phone and the computers compare folders. */
function folderKey(folder: unknown): string | null {
  // Windows paths are lowercased because their case does not distinguish folders; other paths keep
  // theirs, so "/Work" and "/work" stay two folders.
  const path = normalizeAliasPath(readText(folder)?.trim() ?? '')
  return path && isWindowsPath(path) ? path.toLowerCase() : path
}
/**
 * An empty projectDir falls through to workingDir as well, because of the || operator.
 */
const sessionFolderKey = ({ projectDir, workingDir }: OpenRecord) => folderKey(projectDir || workingDir)

/** Null when the list names no folder. */
function folderKeys(folders: unknown): Set<string> | null {
  // Entries without a usable key are dropped. If none is left, or the value is no list, the result
  // is null, which callers take as no restriction and not as nothing allowed.
  const keys = Array.isArray(folders) ? folders.flatMap((folder) => folderKey(folder) ?? []) : []
  return keys.length > 0 ? new Set(keys) : null
}

/**
 * A missing or unreadable date becomes 0 instead of NaN. NaN would spoil the maximum below and
 * with it the comparisons used for sorting.
 */
const time = (value: unknown): number => Date.parse(readText(value) ?? '') || 0
/** When something last happened in a hit's session. */
export const searchActivityMs = ({ userSendAt, updatedAt }: OpenRecord): number =>
  Math.max(time(userSendAt), time(updatedAt))

export const isHiddenMakeSession = ({ source }: OpenRecord): boolean =>
  !ZEPHYN_MAKE_ENABLED && isZephynMakeSource(source)

export function filterResultsByRequestFilters(
  response: ConversationSearchResponse,
  { filters = {} }: Pick<ConversationSearchRequest, 'filters'>,
  now: number = Date.now(),
): ConversationSearchResponse {
  // Absent filters count as 'all'. For the status, 'all' still means active or archived: a session
  // with another status is dropped.
  const { agentKind = 'all', lastActivity = 'all', status = 'all' } = filters
  const folders = folderKeys(filters.workingDirs)
  const cutOff = lastActivityCutOff(lastActivity, now)
  const passes = ({ session }: ConversationSearchResult): boolean =>
    !isHiddenMakeSession(session) &&
    (!folders || folders.has(sessionFolderKey(session) ?? '')) &&
    (status === 'all' ? session.status === 'active' || session.status === 'archived' : session.status === status) &&
    (agentKind === 'all' || mobileAgentVendor(session.agentKind) === agentKind) &&
    (lastActivity === 'all' || searchActivityMs(session) >= cutOff)
  return { ...response, results: response.results.filter(passes) }
}

/** An older computer searches all its folders, whatever it was asked. */
export function remoteIndexedSearchIgnoredWorkingDirs(
  { results }: Pick<ConversationSearchResponse, 'results'>,
  workingDirs: readonly string[] | null | undefined,
): boolean {
  // One hit outside the folders is proof enough. Without folders, or without hits, the answer is
  // false.
  const folders = folderKeys(workingDirs)
  return folders !== null && results.some(({ session }) => !folders.has(sessionFolderKey(session) ?? ''))
}
