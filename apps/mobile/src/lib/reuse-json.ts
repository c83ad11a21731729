/*
 * Keeps object identity across snapshots, so an identity check can tell what changed. It walks
 * both values together, rebuilds lists and records from their members upwards, and gives back the
 * previous container when its members all came back as the previous ones.
 */
import { asRecord } from './read-record'

/** `next` with all of `previous` that says the same: an unchanged part stays the very same object. */
export function reuseJsonSnapshot<Value>(previous: unknown, next: Value): Value {
  if (Object.is(previous, next)) return next
  if (Array.isArray(previous) && Array.isArray(next)) {
    const list = next.map((entry, at) => reuseJsonSnapshot(previous[at], entry))
    return (
      list.length === previous.length && list.every((entry, at) => entry === previous[at]) ? previous : list
    ) as Value
  }
  const [before, after] = [asRecord(previous), asRecord(next)]
  if (!before || !after || Array.isArray(previous) || Array.isArray(next)) return next
  const record = Object.fromEntries(
    Object.entries(after).map(([name, value]) => [name, reuseJsonSnapshot(before[name], value)]),
  )
  const names = Object.keys(record)
  const isSame = names.length === Object.keys(before).length && names.every((name) => record[name] === before[name])
  // Tells a missing name from an undefined value: `{ a: undefined }` after `{ b: 1 }` passes the
  // count and the comparison, yet differs.
  return (isSame && names.every((name) => Object.hasOwn(before, name)) ? before : record) as Value
}
