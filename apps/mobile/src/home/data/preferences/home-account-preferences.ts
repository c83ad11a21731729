/*
 * Keeps two records for each account in the phone's key-value store: how the teammates strip was
 * left, and which parts of the home list are folded. One factory makes both, pairing a key prefix
 * with a normalizer, so reads and saves go through the same checks. Stored text counts as unknown
 * input: a member of the wrong shape is dropped and the others stay. Without a user id a read
 * gives an empty record and a save does nothing.
 */
import { asRecord, parseJson, readFlag, readName, type UnknownRecord } from '@/lib/read-record'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { readKeys } from './home-filters'
import { writePreferences } from './preference-writes'

/**
 * Checked on reading only: a longer text is not even parsed and counts as nothing stored.
 */
const MAX_NAVIGATION_CHARS = 4_096
const MAX_ID_CHARS = 256
const MAX_KEYS = 200

export interface HomeLastTeammate {
  deviceId: string
  collectionId: string
  resourceKind: 'bot'
  resourceId: string
}
/** How the user left the teammates strip. */
export interface HomeNavigationPreferences {
  /** Absent counts as true. */
  showCollapsedTeammateAvatars?: boolean
  teammatesCollapsed?: boolean
  lastTeammate?: HomeLastTeammate
}
/** Which parts of the list the user folded. */
export interface HomeCollapsePreferences {
  pinnedCollapsed?: boolean
  sharedCollapsed?: boolean
  collapsedProjectKeys?: string[]
  expandedAutomationGroups?: string[]
}
/**
 * Null takes a member away: it overwrites the stored value in the merge, and the normalizer then
 * drops it.
 */
type Patch<Preferences> = { [Field in keyof Preferences]?: Preferences[Field] | null }

/**
 * Keeps false and leaves an absent flag absent, because for some flags absence does not mean
 * false.
 */
function flags<Name extends string>(record: UnknownRecord, names: readonly Name[]): Partial<Record<Name, boolean>> {
  const present = names.filter((name) => readFlag(record[name]) !== null)
  return Object.fromEntries(present.map((name) => [name, record[name]])) as Partial<Record<Name, boolean>>
}

export function normalizeHomeNavigationPreferences(value: unknown): HomeNavigationPreferences {
  const record = asRecord(value) ?? {}
  const lastTeammate = readLastTeammate(record.lastTeammate)
  return {
    ...flags(record, ['showCollapsedTeammateAvatars', 'teammatesCollapsed']),
    ...(lastTeammate && { lastTeammate }),
  }
}

/**
 * All or nothing: one refused or blank id makes the whole teammate null. Trimming serves only the
 * test for blanks; the id is returned as it was stored.
 */
function readLastTeammate(value: unknown): HomeLastTeammate | null {
  const record = asRecord(value)
  const readId = (id: unknown) => (readName(id, MAX_ID_CHARS)?.trim() ? (id as string) : null)
  const deviceId = readId(record?.deviceId)
  const collectionId = readId(record?.collectionId)
  const resourceId = readId(record?.resourceId)
  if (record?.resourceKind !== 'bot' || !deviceId || !collectionId || !resourceId) return null
  return { deviceId, collectionId, resourceKind: 'bot', resourceId }
}

function normalizeCollapse(value: unknown): HomeCollapsePreferences {
  const record = asRecord(value) ?? {}
  // A list that was never stored stays absent, while an empty one is kept as empty.
  const lists = (['collapsedProjectKeys', 'expandedAutomationGroups'] as const).filter((name) =>
    Array.isArray(record[name]),
  )
  return {
    ...flags(record, ['pinnedCollapsed', 'sharedCollapsed']),
    // The oldest go first.
    ...Object.fromEntries(lists.map((name) => [name, readKeys(record[name]).slice(-MAX_KEYS)])),
  }
}

/** A record of each account. */
function accountPreferences<Preferences extends object>(
  prefix: string,
  normalize: (value: unknown) => Preferences,
  maxChars = Number.POSITIVE_INFINITY,
) {
  const keyOf = (userId: string) => prefix + encodeURIComponent(userId)
  return {
    async read(userId: string): Promise<Preferences> {
      const text = userId ? await keyValueStore.getItem(keyOf(userId)).catch(() => null) : null
      return normalize(text && text.length <= maxChars ? parseJson(text) : null)
    },
    async save(userId: string, patch: Patch<Preferences>): Promise<void> {
      // The inner pass checks what is stored, the outer one drops nulls and shortens lists after
      // the merge. Members that the normalizer doesn't know are lost with the first save.
      if (userId) await writePreferences(keyOf(userId), (stored) => normalize({ ...normalize(stored), ...patch }))
    },
  }
}

const navigation = accountPreferences(
  'zephyn.mobile.home.navigation.v1.',
  normalizeHomeNavigationPreferences,
  MAX_NAVIGATION_CHARS,
)
const collapse = accountPreferences('zephyn.mobile.home.collapse.v1.', normalizeCollapse)

export const readHomeNavigationPreferences = navigation.read
export const saveHomeNavigationPreferences = navigation.save
export const readHomeCollapsePreferences = collapse.read
export const saveHomeCollapsePreferences = collapse.save
