import type { MessageRow } from 'tamber-shared/records'
import { isHostMessageRow } from '@/device-link/remote-sync/message-window-paging'

type Rows = readonly MessageRow[]

/** Marks on the phone where the agent shortened its memory of the conversation. */
const isLocalCompactCard = (row: MessageRow) =>
  row.systemCardType === 'compact' && row.id?.startsWith('mobile-system-compact:') === true

/** The rows without marks that say nothing: of several in a row, the last stays. Gives the same list back unchanged. */
export function projectLoadedMessageWindow(rows: Rows): Rows {
  const first = rows.findIndex(isHostMessageRow)
  const last = rows.findLastIndex(isHostMessageRow)
  const lastCard = rows.findLastIndex(isLocalCompactCard)
  const output: MessageRow[] = []
  for (const [at, row] of rows.entries()) {
    const isCard = isLocalCompactCard(row)
    if (isCard && first >= 0 && (at < first || (at > last && at !== lastCard))) continue
    const before = output.at(-1)
    if (isCard && before && isLocalCompactCard(before)) output.pop()
    output.push(row)
  }
  return output.length === rows.length ? rows : output
}

export interface LoadedWindowProjection {
  source: Rows
  projected: Rows
  /** Where each row went, -1 for one that was dropped; null when nothing was. */
  sourceToProjectedIndex: Int32Array | null
  changedIndexes: ReadonlySet<number>
  /** Another one whenever rows were added, removed or moved. */
  structureToken: unknown
}

/** The same, in time that depends on the changed rows alone while the list keeps its shape. */
export function projectLoadedMessageWindowIncrementally(update: {
  messages: Rows
  changedIndexes: ReadonlySet<number>
  previous?: LoadedWindowProjection | null
  structureToken: unknown
}): LoadedWindowProjection {
  const { messages, changedIndexes, previous, structureToken } = update
  const keepsShape =
    !!previous && previous.structureToken === structureToken && previous.source.length === messages.length
  const projection = (projected: Rows, map: Int32Array | null): LoadedWindowProjection => ({
    ...{ source: messages, projected, sourceToProjectedIndex: map, structureToken },
    changedIndexes: map ? mapChangedIndexesToProjection(changedIndexes, map) : changedIndexes,
  })
  if (keepsShape && messages === previous.source) return projection(previous.projected, previous.sourceToProjectedIndex)
  if (keepsShape && previous.projected === previous.source) return projection(messages, null)
  const map = keepsShape ? previous.sourceToProjectedIndex : null
  if (!previous || map?.length !== messages.length) {
    const projected = projectLoadedMessageWindow(messages)
    return projection(projected, projected === messages ? null : indexMap(messages, projected))
  }
  let { projected } = previous
  for (const at of changedIndexes) {
    const target = map[at] ?? -1
    const row = messages[at]
    if (target < 0 || !row || previous.projected[target] === row) continue
    if (projected === previous.projected) projected = [...projected]
    ;(projected as MessageRow[])[target] = row
  }
  return projection(projected, map)
}

function indexMap(source: Rows, projected: Rows): Int32Array {
  const map = new Int32Array(source.length).fill(-1)
  let next = 0
  for (const [at, row] of source.entries()) if (row === projected[next]) map[at] = next++
  return map
}

const mapChangedIndexesToProjection = (changed: ReadonlySet<number>, map: Int32Array) =>
  new Set([...changed].map((at) => map[at] ?? -1).filter((at) => at >= 0))
