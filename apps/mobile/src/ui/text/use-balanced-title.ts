import { useCallback, useLayoutEffect, useRef, useState } from 'react'
import type { ViewRef } from '../view-ref'
import { balancedTitleShift } from './title-sizing'

/**
 * Centres a title over its header. The three refs belong to the header, to the slot that its buttons leave, and to the
 * title at the end of that; each tells by `measure` that it has another size. `shift` is null until they have one.
 */
export function useBalancedTitle() {
  const header = useRef<ViewRef>(null)
  const slot = useRef<ViewRef>(null)
  const title = useRef<ViewRef>(null)
  const [shift, setShift] = useState<number | null>(null)
  const measure = useCallback(() => {
    if (!header.current || !slot.current || !title.current) return
    const whole = header.current.getBoundingClientRect()
    const { left, right } = slot.current.getBoundingClientRect()
    if (right <= left) return
    const contentWidth = title.current.getBoundingClientRect().width
    const [slotStart, slotEnd] = [left - whole.left, right - whole.left]
    setShift(balancedTitleShift({ center: whole.width / 2, contentWidth, slotStart, slotEnd }))
  }, [])
  // Before anything is seen: the title stands in the header's first picture.
  useLayoutEffect(measure, [measure])
  return { header, slot, title, measure, shift }
}
