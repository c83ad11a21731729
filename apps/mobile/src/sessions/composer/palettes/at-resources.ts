/*
 * Turns an unchecked value into entries for a list of suggestions and picks those that fit a
 * query. Entries without a name or type are dropped on reading, and a missing path is replaced by
 * the name, so the filter can search both fields.
 */
import type { OpenRecord } from 'tamber-shared/records'
import { readName } from '@/lib/read-record'

export interface AtResourceEntry {
  type: string
  name: string
  relPath: string
}

export function readAtResources(value: unknown): AtResourceEntry[] {
  if (!Array.isArray(value)) return []
  return value.flatMap((entry: OpenRecord | null) => {
    const name = readName(entry?.name)
    const type = readName(entry?.type)
    return name && type ? { ...entry, name, type, relPath: readName(entry?.relPath) ?? name } : []
  })
}

/** The best matches: names that begin with the query, names that hold it, then paths. */
export function filterAtResources(items: readonly AtResourceEntry[], query: string, limit: number): AtResourceEntry[] {
  const wanted = query.trim().toLowerCase()
  const groups: AtResourceEntry[][] = [[], [], []]
  for (const item of items) {
    // An empty query is found at 0 in every name, so the first `limit` items come back in their
    // given order.
    const at = item.name.toLowerCase().indexOf(wanted)
    if (at === 0) groups[0]?.push(item)
    else if (at > 0) groups[1]?.push(item)
    else if (item.relPath.toLowerCase().includes(wanted)) groups[2]?.push(item)
  }
  return groups.flat().slice(0, limit)
}
