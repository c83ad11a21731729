/*
 * Turns a snapshot into JSON for storage and shortens it when it exceeds a length. Cuts go in a
 * fixed order: extra group members, rows with the oldest replies, read marks, then room ids, home
 * collections and cloud entries. Work is done on a parsed copy, so the snapshot in use keeps
 * everything.
 */
import type { RemoteResourceSnapshot } from './snapshot-record'

const SHOWN_MEMBERS = 5

/** The text to store. One that is too long loses first what the user would miss least. */
export function diskCopyOf(snapshot: RemoteResourceSnapshot, maxLength: number): string {
  const whole = JSON.stringify(snapshot)
  if (whole.length <= maxLength) return whole
  const copy = JSON.parse(whole) as Draft
  const rosters = Object.values(copy.chatRosters ?? {})
  // Applied to all rosters at once as soon as the text is too long, before the excess is measured;
  // each row keeps its first five members.
  for (const { items } of rosters) for (const row of items) row.groupMembers?.splice(SHOWN_MEMBERS)
  let excess = JSON.stringify(copy).length - maxLength
  // Keeps a running estimate instead of serializing the copy after every cut. Commas freed along
  // the way are not counted, so the real text is never longer than the estimate says.
  const drop = (length: number) => {
    excess -= length
  }

  const lists = [...Object.values(copy.items), ...rosters.map(({ items }) => items)]
  // Collection and chat rows compete in one order by last reply; a row without a reply counts as 0
  // and goes first.
  const oldest = lists.flat().sort((a, b) => (a.item.display.lastReplyAt ?? 0) - (b.item.display.lastReplyAt ?? 0))
  const dropped = new Set<Row>()
  for (const row of oldest) {
    if (excess <= 0) break
    dropped.add(row)
    drop(JSON.stringify(row).length)
  }
  // Edits each array in place, because lists holds references to the arrays inside copy. Rows are
  // matched by identity, which works as parsing made each a separate object.
  for (const list of lists) list.splice(0, list.length, ...list.filter((row) => !dropped.has(row)))
  for (const marks of [copy.read, copy.readSequences]) {
    // Marks are stored with the longest untouched first, so going from the front forgets the
    // oldest. The 1 added to the length is the colon.
    for (const [key, mark] of Object.entries(marks)) {
      if (excess <= 0) break
      delete marks[key]
      drop(JSON.stringify(key).length + JSON.stringify(mark).length + 1)
    }
  }
  const homes = Object.values(copy.cloudHomes ?? {})
  // Room ids and home collections lose entries from the front, actors and device names from the
  // end.
  const shortened = [
    ...rosters.map(({ ids }) => ({ list: ids, fromEnd: false })),
    { list: copy.home, fromEnd: false },
    ...homes.flatMap(({ actors, deviceNames }) => [
      { list: actors, fromEnd: true },
      { list: deviceNames, fromEnd: true },
    ]),
  ]
  for (const { list, fromEnd } of shortened)
    while (excess > 0 && list.length > 0) drop(JSON.stringify(fromEnd ? list.pop() : list.shift()).length)
  return JSON.stringify(copy)
}

interface Row {
  item: { display: { lastReplyAt?: number } }
  groupMembers?: unknown[]
}
interface Draft {
  home: unknown[]
  items: Record<string, Row[]>
  read: Record<string, unknown>
  readSequences: Record<string, unknown>
  chatRosters?: Record<string, { items: Row[]; ids: unknown[] }>
  cloudHomes?: Record<string, { actors: unknown[]; deviceNames: unknown[] }>
}
