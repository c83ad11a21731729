import type {
  CompanionImportEntry,
  CompanionImportPreview,
  CompanionImportRange,
  CompanionImportSubmission,
} from 'tamber-shared/companion-import'

type Entry = Pick<CompanionImportEntry, 'id' | 'exclusiveWith'>
const RANGES_FROM = 200

/** The chosen entries in the shorter of two forms: by their ids, or by their places in the preview. */
export function compactCompanionImportSelection(
  { selectionRanges, entries }: Pick<CompanionImportPreview, 'selectionRanges'> & { entries: readonly Entry[] },
  selected: readonly string[],
): Pick<CompanionImportSubmission, 'entryIds' | 'entryRanges'> {
  const entryIds = [...selected]
  if (!selectionRanges || selected.length < RANGES_FROM) return { entryIds }
  const chosen = new Set(selected)
  const entryRanges: CompanionImportRange[] = []
  for (const [at, { id }] of entries.entries()) {
    if (!chosen.has(id)) continue
    const last = entryRanges.at(-1)
    if (last?.[1] === at - 1) last[1] = at
    else entryRanges.push([at, at])
  }
  const isShorter = JSON.stringify(entryRanges).length < JSON.stringify(entryIds).length
  return isShorter ? { entryIds: [], entryRanges } : { entryIds }
}

/** Of two entries that exclude each other, one is enough. */
export function areCompanionImportEntriesSelected(
  group: readonly Entry[],
  selected: readonly string[] | ReadonlySet<string>,
): boolean {
  const chosen = selected instanceof Set ? selected : new Set(selected)
  const missing = group.filter(({ id }) => !chosen.has(id))
  if (missing.length === 0) return true
  const own = new Set(group.map(({ id }) => id))
  return missing.every(({ exclusiveWith = [] }) => exclusiveWith.some((other) => own.has(other) && chosen.has(other)))
}

/** One entry takes the place of those that it excludes; several at once leave out whatever would exclude another. */
export function toggleCompanionImportEntries(
  entries: readonly Entry[],
  selected: readonly string[],
  ids: readonly string[],
  isOn: boolean,
): string[] {
  const switched = new Set(ids)
  if (!isOn) return selected.filter((id) => !switched.has(id))
  const group = entries.filter(({ id }) => switched.has(id))
  const [first] = group
  if (group.length === 1 && first) {
    const excluded = new Set(first.exclusiveWith)
    return [...new Set([...selected.filter((id) => !excluded.has(id)), first.id])]
  }
  const chosen = new Set(selected)
  const isFree = ({ exclusiveWith = [] }: Entry) =>
    !exclusiveWith.some((other) => chosen.has(other) || switched.has(other))
  return [...new Set([...selected, ...group.filter(isFree).map(({ id }) => id)])]
}
