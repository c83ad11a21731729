import { useLayoutEffect, useRef } from 'react'

/* Stands for `useHover` of react-native-web, which listens five times to every button. */

/** Of buttons inside each other, only the innermost one counts. */
const claimed = new WeakSet()

export default function useHover(element, config) {
  const latest = useRef()
  latest.current = config
  useLayoutEffect(() => {
    const node = element.current
    if (!node) return
    let isHovered = false
    const change = (next, event) => {
      if (next === isHovered) return
      isHovered = next
      const { onHoverStart, onHoverEnd, onHoverChange } = latest.current
      const tell = next ? onHoverStart : onHoverEnd
      tell?.(event)
      onHoverChange?.(next)
    }
    const enter = (event) => {
      if (event.pointerType === 'touch') return
      change(!claimed.has(event) && !latest.current.disabled, event)
      claimed.add(event)
    }
    const leave = (event) => change(false, event)
    node.addEventListener('pointerover', enter)
    node.addEventListener('pointerleave', leave)
    return () => {
      node.removeEventListener('pointerover', enter)
      node.removeEventListener('pointerleave', leave)
    }
  }, [element])
}
