/*
 * Reads and saves how the home is arranged and filtered. A read fills each missing or wrong member
 * with its default, then lifts the project and teammate filters that the given user does not own.
 * A save works on the raw stored record and does not normalize it, so members that this code
 * doesn't know survive. The stored form is flatter than the one callers get: the selected device
 * lies there as deviceId and deviceName.
 */
import { asRecord, parseJson, readName, readOneOf, type UnknownRecord } from '@/lib/read-record'
import { keyValueStore } from '@/platform/storage/key-value-store'
import {
  type HomeLastActivityFilter,
  type HomeProjectFilter,
  type HomeTaskInfoField,
  type HomeVendorFilter,
  normalizeLastActivityFilter,
  normalizeProjectFilter,
  normalizeTaskInfoFields,
  normalizeVendorFilter,
  normalizeViewMode,
  readKeys,
} from './home-filters'
import { writePreferences } from './preference-writes'

/** One record for the phone; what filters by the user's own projects and teammates names its user. */
const KEY = 'zqt-tamber.mobile.home.view-preferences.v1'

export interface HomeViewPreferences {
  groupByProject: boolean
  groupDialogue: boolean
  /** The computer to which the home is narrowed. */
  selectedDevice: { deviceId: string; name: string } | null
  sortBy: 'recency' | 'priority' | 'created'
  statusFilter: 'active' | 'archived' | 'all'
  projectOrder: 'activity' | 'custom'
  manualProjectOrder: readonly string[]
  projectFilter: HomeProjectFilter
  projectFilterOwner: string
  teammateFilter: 'all' | 'none' | readonly string[]
  teammateFilterOwner: string
  vendorFilter: HomeVendorFilter
  lastActivityFilter: HomeLastActivityFilter
  viewMode: 'list' | 'text'
  taskInfoFields: readonly HomeTaskInfoField[]
}

interface OwnedFilter {
  value: 'all' | 'none' | readonly string[]
  owner: string
}
type OwnedField = 'projectFilter' | 'teammateFilter'
/**
 * The owner can't be patched by itself: it comes with the filter's value, so a new filter is not
 * left under the owner of an earlier one.
 */
export type HomeViewPreferencesPatch = Partial<
  Omit<HomeViewPreferences, OwnedField | 'projectFilterOwner' | 'teammateFilterOwner'>
> &
  Partial<Record<OwnedField, OwnedFilter>>

/**
 * Each member falls back by itself, so one bad value does not cost the others, and null gives all
 * the defaults. A flag that is on by default is compared with false, one that is off by default
 * with true.
 */
export function normalizeHomeViewPreferences(value: unknown): HomeViewPreferences {
  const record = asRecord(value) ?? {}
  // A blank id means that no computer is selected, whatever name is stored beside it.
  const deviceId = readName(record.deviceId)?.trim()
  return {
    groupByProject: record.groupByProject !== false,
    groupDialogue: record.groupDialogue === true,
    selectedDevice: deviceId ? { deviceId, name: readName(record.deviceName)?.trim() || deviceId } : null,
    sortBy: readOneOf(record.sortBy, ['priority', 'created']) ?? 'recency',
    statusFilter: readOneOf(record.statusFilter, ['archived', 'all']) ?? 'active',
    projectOrder: record.projectOrder === 'custom' ? 'custom' : 'activity',
    manualProjectOrder: readKeys(record.manualProjectOrder),
    projectFilter: normalizeProjectFilter(record.projectFilter),
    projectFilterOwner: readName(record.projectFilterOwner)?.trim() ?? '',
    teammateFilter: record.teammateFilter === 'none' ? 'none' : normalizeProjectFilter(record.teammateFilter),
    teammateFilterOwner: readName(record.teammateFilterOwner)?.trim() ?? '',
    vendorFilter: normalizeVendorFilter(record.vendorFilter),
    lastActivityFilter: normalizeLastActivityFilter(record.lastActivityFilter),
    viewMode: normalizeViewMode(record.viewMode),
    taskInfoFields: normalizeTaskInfoFields(record.taskInfoFields),
  }
}

/** Another account has other projects and teammates: their filters would hide everything. */
export async function readHomeViewPreferences(userId: string): Promise<HomeViewPreferences> {
  // A failed read counts as nothing stored. On saving the same failure reaches the caller before
  // anything is written, so a record that could not be read is not overwritten.
  const text = await keyValueStore.getItem(KEY).catch(() => null)
  const stored = normalizeHomeViewPreferences(parseJson(text ?? ''))
  // A reader without an id owns no filter, even when the stored owner is empty too.
  const isOwn = (owner: string) => userId !== '' && owner === userId
  return {
    ...stored,
    ...(!isOwn(stored.projectFilterOwner) && { projectFilter: 'all', projectFilterOwner: '' }),
    ...(!isOwn(stored.teammateFilterOwner) && { teammateFilter: 'all', teammateFilterOwner: '' }),
  }
}

export const saveHomeViewPreferences = (patch: HomeViewPreferencesPatch): Promise<void> =>
  writePreferences(KEY, (stored) => withPatch(asRecord(stored) ?? {}, patch))

/** Members of other versions of the app stay. What equals the default is left out. */
function withPatch(stored: UnknownRecord, patch: HomeViewPreferencesPatch): UnknownRecord {
  // The five named here have rules of their own below; the rest is copied member by member.
  const { projectFilter, teammateFilter, selectedDevice, vendorFilter, lastActivityFilter, ...plain } = patch
  const next: UnknownRecord = { ...stored }
  // Null and undefined leave the stored value in place, while false and an empty list are written.
  for (const [field, value] of Object.entries(plain)) if (value != null) next[field] = value
  const owned: [OwnedField, OwnedFilter | undefined][] = [
    ['projectFilter', projectFilter],
    ['teammateFilter', teammateFilter],
  ]
  for (const [field, filter] of owned) {
    if (!filter) continue
    const isSet = filter.value !== 'all'
    // JSON leaves out members that are undefined, so 'all' removes the filter from the record
    // together with its owner.
    next[field] = isSet ? filter.value : undefined
    next[`${field}Owner`] = isSet ? filter.owner : undefined
  }
  // Undefined says that the patch does not touch the filter; 'all' says that it is to be cleared.
  if (vendorFilter !== undefined) next.vendorFilter = vendorFilter === 'all' ? undefined : vendorFilter
  if (lastActivityFilter !== undefined) {
    next.lastActivityFilter = lastActivityFilter === 'all' ? undefined : lastActivityFilter
  }
  // Null differs from undefined here: it clears the selection.
  if (selectedDevice !== undefined) {
    const deviceId = selectedDevice?.deviceId.trim() || undefined
    next.deviceId = deviceId
    // Without an id the name becomes undefined as well, so both leave the record together. A blank
    // name is stored as the id.
    next.deviceName = deviceId && (selectedDevice?.name.trim() || deviceId)
  }
  return next
}
