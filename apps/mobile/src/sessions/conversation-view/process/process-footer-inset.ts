import { useContext, useLayoutEffect, useState } from 'react'
import { lineHeight } from '@/theme/tokens'
import { EnclosingProcessContext } from './process-context'

export const PROCESS_HEADER_HEIGHT = 44

/** The rail beside a block's rows ends at the text of its last one, not below what can be touched there. */
export function useProcessFooterInset(active: boolean, enabled = true) {
  const setRailInset = useContext(EnclosingProcessContext)?.setRailInset
  const [rowHeight, setRowHeight] = useState(PROCESS_HEADER_HEIGHT)
  const [textHeight, setTextHeight] = useState<number>(lineHeight.caption)
  const inset = active ? Math.max(0, (rowHeight - textHeight) / 2) : 0
  useLayoutEffect(() => {
    if (!enabled || !setRailInset) return
    setRailInset(inset)
    return () => setRailInset(0)
  }, [enabled, setRailInset, inset])
  return { setRowHeight, setTextHeight }
}
