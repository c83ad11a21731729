const MAX_RANGES = 64

export interface NumberRange {
  first: number
  last: number
}

/** Which numbers came already. It remembers the newest gaps; what is older than those counts as seen. */
export class PacketNumbers {
  /** Newest first, apart by at least one number. */
  readonly ranges: NumberRange[] = []
  private floor = 0

  /** False for a number that came before, or may have. */
  add(number: number): boolean {
    if (number < this.floor) return false
    const { ranges } = this
    let at = 0
    while (at < ranges.length && (ranges[at] as NumberRange).first > number) at++
    const above = ranges[at - 1]
    const below = ranges[at]
    if (below && below.last >= number) return false
    const touchesAbove = above?.first === number + 1
    const touchesBelow = below?.last === number - 1
    if (touchesAbove && touchesBelow) {
      above.first = below.first
      ranges.splice(at, 1)
    } else if (touchesAbove) above.first = number
    else if (touchesBelow) below.last = number
    else ranges.splice(at, 0, { first: number, last: number })
    if (ranges.length > MAX_RANGES) this.floor = (ranges.pop() as NumberRange).last + 1
    return true
  }
}
