import { collapseWorktreeDirForGrouping } from 'tamber-shared/project-dirs'
import { asRecord, readText } from '@/lib/read-record'
import { withPlainSlashes } from './project-order-keys'
import { parseSyncedProjectOrderOwnerStamp, type SyncedProjectOrderOwnerStamp } from './synced-project-order'

export const PROJECT_ALIASES_CHANGED_CHANNEL = 'local-db:project-aliases:changed'
const MAX_ALIAS_LENGTH = 80

/** The name that a user gave to a project of a computer. */
export interface ProjectAlias {
  projectKey: string
  alias: string
}
export interface HostProjectAliasesSnapshot {
  aliases: ProjectAlias[]
  /** The host's system: "win32" knows no letter case in paths. */
  platform: string
  ownerStamp?: SyncedProjectOrderOwnerStamp
}

/** Null for a list that belongs to nobody knows whom; single aliases that make no sense are left out. */
export function parseHostProjectAliasesSnapshot(value: unknown): HostProjectAliasesSnapshot | null {
  const record = asRecord(value)
  const platform = readText(record?.platform)
  if (!record || !Array.isArray(record.aliases) || platform === null) return null
  const ownerStamp = parseSyncedProjectOrderOwnerStamp(record.ownerStamp)
  if (record.ownerStamp !== undefined && !ownerStamp) return null
  const aliases = new Map<string, ProjectAlias>()
  for (const entry of record.aliases) {
    const projectKey = readText(asRecord(entry)?.projectKey)
    const alias = readText(asRecord(entry)?.alias)?.trim()
    const key = projectKey === null ? null : projectAliasComparisonKey(projectKey, platform)
    if (projectKey === null || key === null || !alias || alias.length > MAX_ALIAS_LENGTH || aliases.has(key)) continue
    aliases.set(key, { projectKey, alias })
  }
  return { aliases: [...aliases.values()], platform, ...(ownerStamp && { ownerStamp }) }
}

/** The form in which a project is looked up, null for a key that can match nothing. */
export function projectAliasComparisonKey(projectKey: string, platform: string): string | null {
  const local = /^local:([\s\S]*)$/.exec(projectKey)
  if (local) {
    const path = normalizeAliasPath(local[1] as string)
    const ignoresCase = platform === 'win32' && path !== null && /^(?:[a-z]:\/|\/\/)/i.test(path)
    return path && `local:${ignoresCase ? path.toLowerCase() : path}`
  }
  const remote = /^remote:([^:]+):([\s\S]*)$/.exec(projectKey)
  const path = remote && normalizeAliasPath(remote[2] as string)
  if (!path) return null
  try {
    return `remote:${encodeURIComponent(decodeURIComponent(remote[1] as string))}:${path}`
  } catch {
    return null
  }
}

/** One spelling of a folder, whatever form its system wrote; null for none. */
export function normalizeAliasPath(path: string): string | null {
  if (!path.trim()) return null
  const short = path.replace(/^\\\\\?\\UNC\\/i, '\\\\').replace(/^\\\\\?\\/, '')
  return collapseWorktreeDirForGrouping(withPlainSlashes(short))
}
