import { asRecord, readInteger, readText } from '@/lib/read-record'

/** A host that does not name the colours it knows, knows the first seven. */
export const TASK_TAG_COLORS = [
  'red',
  'orange',
  'yellow',
  'green',
  'blue',
  'purple',
  'gray',
  'pink',
  'coral',
  'teal',
  'indigo',
  'white',
]

/** A label that a computer's user puts on tasks. */
export interface TaskTag {
  id: string
  name: string
  /** The user chose the name; a built-in one is shown translated. */
  nameCustomized?: boolean
  color: string
  revision: number
  sortOrder?: number | null
  favoriteOrder: number | null
}

/** The valid ones among the first `limit` tags, in display order. */
export function normalizeTaskTags(value: unknown, limit = 32): TaskTag[] {
  return Array.isArray(value) ? value.slice(0, limit).filter(isTaskTag).sort(compareTaskTags) : []
}

function isTaskTag(value: unknown): value is TaskTag {
  const tag = asRecord(value)
  if (!tag) return false
  const { id, name, nameCustomized, color, revision, sortOrder, favoriteOrder } = tag
  return (
    readText(id, 128) !== null &&
    readText(name, 80) !== null &&
    (nameCustomized === undefined || typeof nameCustomized === 'boolean') &&
    (color === 'none' || TASK_TAG_COLORS.includes(color as string)) &&
    typeof revision === 'number' &&
    (sortOrder == null || readInteger(sortOrder, 0) !== null) &&
    (favoriteOrder === null || readInteger(favoriteOrder) !== null)
  )
}

export function compareTaskTags(a: TaskTag, b: TaskTag): number {
  return (
    (a.sortOrder ?? Number.MAX_SAFE_INTEGER) - (b.sortOrder ?? Number.MAX_SAFE_INTEGER) ||
    (a.favoriteOrder ?? Number.MAX_SAFE_INTEGER) - (b.favoriteOrder ?? Number.MAX_SAFE_INTEGER) ||
    compareByCodePoint(a.name, b.name) ||
    compareByCodePoint(a.id, b.id)
  )
}

/** The same order on every device; plain comparison would put emoji before full-width letters. */
function compareByCodePoint(a: string, b: string): number {
  const [left, right] = [[...a], [...b]]
  const at = left.findIndex((character, index) => character !== right[index])
  if (at < 0) return left.length - right.length
  return ((left[at] as string).codePointAt(0) as number) - (right[at]?.codePointAt(0) ?? -1)
}
