import { useLayoutEffect, useRef } from 'react'

/*
 * Stands for `useElementLayout` of react-native-web, which has the browser do something for every view, listened to or
 * not, and measures a moment later, when the browser must lay out the page anew for it.
 */

const listeners = new WeakMap()
const observer = new ResizeObserver((entries) => {
  for (const { target } of entries) {
    if (!target.isConnected) continue
    const nativeEvent = { layout: measure(target), target }
    listeners.get(target)?.current?.({ nativeEvent, timeStamp: Date.now() })
  }
})

/** Its place in the element around it, as it is without transforms. */
function measure({ offsetLeft, offsetTop, offsetWidth: width, offsetHeight: height, offsetParent, parentElement }) {
  const { scrollLeft, clientLeft, scrollTop, clientTop } = parentElement
  const isPlacedByIt = parentElement === offsetParent
  const left = isPlacedByIt ? scrollLeft - clientLeft : parentElement.offsetLeft
  const top = isPlacedByIt ? scrollTop - clientTop : parentElement.offsetTop
  return { x: offsetLeft - left, y: offsetTop - top, width, height }
}

export default function useElementLayout(element, onLayout) {
  const listener = useRef()
  listener.current = onLayout
  const isListening = typeof onLayout === 'function'
  useLayoutEffect(() => {
    const node = element.current
    if (!isListening || !node) return
    listeners.set(node, listener)
    observer.observe(node)
    return () => observer.unobserve(node)
  }, [element, isListening])
}
