import { useCallback, useState } from 'react'
import type { ContextSheetHeights } from './snap-heights'

/** How much a half-high sheet grows for the end of its content: a last line that is cut in two looks like a mistake. */
const MOST_MORE = 96

type Part = 'header' | 'pinned' | 'content' | 'footer'

interface SheetParts {
  /** Those that it has now. */
  shown: readonly Part[]
  padding: number
  growsFreely: boolean
}

/** The heights of a sheet whose parts tell `note` how high they are. */
export function useRoomForContent({ half, full }: ContextSheetHeights, { shown, padding, growsFreely }: SheetParts) {
  const [parts, setParts] = useState<Partial<Record<Part, number>>>({})
  const note = useCallback(
    (part: Part, height: number) =>
      setParts((known) => (known[part] === height ? known : { ...known, [part]: height })),
    [],
  )
  const whole = Math.ceil(shown.reduce((sum, part) => sum + (parts[part] ?? 0), padding))
  const grows = parts.content !== undefined && whole > half && (growsFreely || whole <= half + MOST_MORE)
  return { heights: { half: grows ? Math.min(whole, full) : half, full }, note }
}
