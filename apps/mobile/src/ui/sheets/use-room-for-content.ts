import { useCallback, useState } from 'react'
import type { ContextSheetHeights } from './snap-heights'

/** How much a half-high sheet grows for the end of its content: a last line that is cut in two looks like a mistake. */
const MOST_MORE = 96

type Part = 'header' | 'pinned' | 'content' | 'footer'

/** The heights of a sheet whose parts tell `note` how high they are; `shown` names those that it has now. */
export function useRoomForContent({ half, full }: ContextSheetHeights, padding: number, shown: readonly Part[]) {
  const [parts, setParts] = useState<Partial<Record<Part, number>>>({})
  const note = useCallback(
    (part: Part, height: number) =>
      setParts((known) => (known[part] === height ? known : { ...known, [part]: height })),
    [],
  )
  const whole = Math.ceil(shown.reduce((sum, part) => sum + (parts[part] ?? 0), padding))
  const isNearlySeen = parts.content !== undefined && whole > half && whole <= half + MOST_MORE
  return { heights: { half: isNearlySeen ? Math.min(whole, full) : half, full }, note }
}
