/*
 * Turns the profile data that the computer sends into what the memory pages show, and decides when
 * two texts count as the same. One path flattens list panels into headed groups of rows. The other
 * joins the 'entry' and 'remove' panels of a single resource into one detail that carries its
 * text, its revision and the panels for saving and deleting. Texts from the computer are resolved
 * to the given language on both paths. Nothing is kept between calls; only the date depends on the
 * clock.
 */
import { resolveRemoteText } from '@/resources/remote-text'
import type { CompanionProfileData, CompanionProfilePanel } from '../profile-data'
import { panelOf } from '../profile-data'

export interface CompanionMemoryEntry {
  id: string
  title: string
  preview: string
  timestamp?: number
  resourceId: string
}
interface CompanionMemoryGroup {
  id: string
  title: string
  /** The computer may list fewer than there are. */
  count: number
  entries: CompanionMemoryEntry[]
}

export function companionMemoryGroups(data: CompanionProfileData | null, language: string): CompanionMemoryGroup[] {
  // List panels without entries drop out here, so no heading stands above nothing. Null data gives
  // no groups.
  const lists = data?.panels.filter(({ primitive, entries }) => primitive === 'list' && entries?.length) ?? []
  // A stated count wins over the rows at hand: count 40 with 25 entries shows 40, and without a
  // count it shows 25. A count of 0 is kept too, since only null and undefined fall back.
  return lists.map(({ id, title, count, entries = [] }) => ({
    ...{ id, title: resolveRemoteText(title, language), count: count ?? entries.length },
    entries: entries.map((entry) => ({
      ...{ id: entry.id, title: resolveRemoteText(entry.title, language) },
      ...{ preview: resolveRemoteText(entry.subtitle, language), resourceId: entry.resourceId },
      ...(entry.timestamp !== undefined && { timestamp: entry.timestamp }),
    })),
  }))
}

/** When something was remembered, as short as it can be said. */
export function companionMemoryDate(
  timestamp: number | undefined,
  language: string,
  today: string,
  withTime = false,
): string {
  // A missing timestamp becomes an invalid date, so it leaves through the same check as an
  // unusable number and gives an empty text.
  const date = new Date(timestamp ?? Number.NaN)
  if (Number.isNaN(date.getTime())) return ''
  // A language tag that the runtime rejects makes the locale calls throw; the date is then written
  // in the device's own locale.
  try {
    // Calendar days are compared in the device's time zone, not spans of 24 hours: 23:59 seen at
    // 00:01 is already another day.
    const isToday = date.toDateString() === new Date().toDateString()
    const day = isToday ? today : date.toLocaleDateString(language, { month: 'short', day: 'numeric' })
    if (!withTime) return day
    return `${day} ${date.toLocaleTimeString(language, { hour: '2-digit', minute: '2-digit' })}`
  } catch {
    return withTime ? date.toLocaleString() : date.toLocaleDateString()
  }
}

export interface MemoryText {
  title: string
  body: string
}
/** One entry as its computer has it. */
export interface CompanionMemoryDetail extends MemoryText {
  resourceId: string
  revision: string
  kind: string
  timestamp?: number
  /** Saves it. */
  form?: CompanionProfilePanel
  /** Deletes it. */
  remove?: CompanionProfilePanel
  data: CompanionProfileData
}

/**
 * The values of the 'entry' panel come before the display title and the panel text, and an empty
 * string among them counts as a value. The form and remove keys exist only where their panel has
 * an action, so their presence tells callers what the entry permits.
 */
export function memoryDetail(data: CompanionProfileData, language: string): CompanionMemoryDetail {
  const { ref, revision, display } = data.resource
  const entry = panelOf(data, 'entry')
  const remove = panelOf(data, 'remove')
  const { title, body } = entry?.values ?? {}
  return {
    ...{ resourceId: ref.id, revision, data, kind: resolveRemoteText(display.subtitle, language) },
    title: typeof title === 'string' ? title : resolveRemoteText(display.title, language),
    body: typeof body === 'string' ? body : (entry?.text ?? ''),
    ...(display.timestamp !== undefined && { timestamp: display.timestamp }),
    ...(entry?.action && { form: entry }),
    ...(remove?.action && { remove }),
  }
}

/** What counts of a text: blanks around it don't. */
export const normalMemoryText = ({ title, body }: MemoryText): MemoryText => ({
  title: title.replace(/\s+/g, ' ').trim(),
  body: body.trim(),
})
/**
 * ' Basil  ' equals 'Basil', and runs of blanks inside a title count as one. Inside a body they do
 * make a difference.
 */
export function isSameMemory(a: MemoryText, b: MemoryText): boolean {
  const [one, other] = [normalMemoryText(a), normalMemoryText(b)]
  return one.title === other.title && one.body === other.body
}
