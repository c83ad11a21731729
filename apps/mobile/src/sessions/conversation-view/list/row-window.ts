interface Keyed {
  key: string
}

/** Whether no row came or went. */
export const hasSameKeys = (before: readonly Keyed[], after: readonly Keyed[]): boolean =>
  before.length === after.length && before.every(({ key }, index) => key === after[index]?.key)

/** What a row counts for until it has been drawn once. */
const ESTIMATED_HEIGHT = 120
/** Rows drawn beyond each edge of the screen, in screens: far enough for a fling. */
const DRAWN_AHEAD = 2
/** A window is kept while at least this much stays drawn beyond the screen, and no more than that. */
const MUST_STAY_DRAWN = 1
const MAY_STAY_DRAWN = 6

/** The rows that are drawn, by key so that it survives changes of the list; null is an end of the list. */
export interface RowWindow {
  first: string | null
  last: string | null
}
/** A row longer than any window gets one made anew with every scroll, and always the same. */
export const isSameWindow = (a: RowWindow, b: RowWindow): boolean => a.first === b.first && a.last === b.last

export interface DrawnRows<Row> {
  rows: readonly Row[]
  /** The space that stands for the rows above and below. */
  above: number
  below: number
}

/** Where the rows of one list stand, measured where they have been drawn and estimated elsewhere. */
export class RowPlaces<Row extends Keyed = Keyed> {
  readonly rows: readonly Row[]
  /** Where the first row begins. */
  readonly start: number
  private readonly heights: ReadonlyMap<string, number>
  private tops: Float64Array | null = null
  private indexes: Map<string, number> | null = null

  constructor(rows: readonly Row[], heights: ReadonlyMap<string, number>, start = 0) {
    this.rows = rows
    this.start = start
    this.heights = heights
  }

  /** After a height has changed. */
  invalidate(): void {
    this.tops = null
  }

  indexOf(key: string): number {
    this.indexes ??= new Map(this.rows.map((row, index) => [row.key, index]))
    return this.indexes.get(key) ?? -1
  }

  height(index: number): number {
    const row = this.rows[index]
    return (row && this.heights.get(row.key)) ?? Number.NaN
  }

  /** The top of a row; one past the last gives the end of them all. */
  top(index: number): number {
    if (!this.tops) {
      const tops = new Float64Array(this.rows.length + 1)
      tops[0] = this.start
      for (const [at, row] of this.rows.entries()) {
        tops[at + 1] = (tops[at] as number) + (this.heights.get(row.key) ?? ESTIMATED_HEIGHT)
      }
      this.tops = tops
    }
    return this.tops[index] ?? Number.NaN
  }

  get end(): number {
    return this.top(this.rows.length)
  }

  /** The row that covers an offset; the nearest one outside the list. */
  indexAt(offset: number): number {
    let low = 0
    let high = this.rows.length - 1
    while (low < high) {
      const middle = Math.ceil((low + high) / 2)
      if (this.top(middle) <= offset) low = middle
      else high = middle - 1
    }
    return low
  }
}

function edgesOf(places: RowPlaces, { first, last }: RowWindow): [number, number] {
  const end = places.rows.length - 1
  const from = first === null ? 0 : places.indexOf(first)
  const to = last === null ? end : places.indexOf(last)
  return [from, to]
}

export function drawnRows<Row extends Keyed>(places: RowPlaces<Row>, window: RowWindow): DrawnRows<Row> {
  const [from, to] = edgesOf(places, window)
  return {
    rows: places.rows.slice(from, to + 1),
    above: places.top(from),
    below: places.end - places.top(to + 1),
  }
}

/** The window around a stretch of the list, in points from its start; `onlySeen` leaves out what lies beyond it. */
export function windowAround(places: RowPlaces, top: number, viewport: number, onlySeen = false): RowWindow {
  const ahead = onlySeen ? 0 : DRAWN_AHEAD * viewport
  const from = places.indexAt(top - ahead)
  const to = places.indexAt(top + viewport + ahead)
  return {
    first: from === 0 ? null : (places.rows[from]?.key ?? null),
    last: to >= places.rows.length - 1 ? null : (places.rows[to]?.key ?? null),
  }
}

/** The same window while it still reaches far enough, else the next one. Only a list that stands may lose rows. */
export function nextWindow(
  places: RowPlaces,
  window: RowWindow,
  top: number,
  viewport: number,
  mayShrink: boolean,
  onlySeen = false,
): RowWindow {
  const [from, to] = edgesOf(places, window)
  if (from < 0 || to < 0) return windowAround(places, top, viewport, onlySeen)
  const above = (top - places.top(from)) / viewport
  const below = (places.top(to + 1) - top) / viewport - 1
  const needed = onlySeen ? 0 : MUST_STAY_DRAWN
  const reachesUp = from === 0 || above >= needed
  const reachesDown = to >= places.rows.length - 1 || below >= needed
  const isTooLong = mayShrink && (above > MAY_STAY_DRAWN || below > MAY_STAY_DRAWN)
  return reachesUp && reachesDown && !isTooLong ? window : windowAround(places, top, viewport, onlySeen)
}
