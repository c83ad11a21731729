import { createElement, useEffect, useRef } from 'react'
import { View } from 'react-native'

/*
 * Stands for the part of react-native-safe-area-context that measures, which has the browser lay out the page in the
 * middle of each start. Observers are told after it has done so by itself.
 */

const SIDES = ['top', 'right', 'bottom', 'left']
const inset = (side) => `env(safe-area-inset-${side})`
/** As wide as what two sides hold, it would keep its size when the phone is turned by half. */
const PROBE = `position:fixed;visibility:hidden;width:${inset('left')};height:${inset('top')};padding:${SIDES.map(inset).join(' ')}`

export function NativeSafeAreaProvider({ children, style, onInsetsChange }) {
  const view = useRef(null)
  useEffect(() => {
    const probe = document.createElement('div')
    probe.style.cssText = PROBE
    document.body.append(probe)
    const observer = new ResizeObserver(() => {
      const { x, y, width, height } = view.current.getBoundingClientRect()
      const beside = { top: y, right: innerWidth - x - width, bottom: innerHeight - y - height, left: x }
      const padding = getComputedStyle(probe)
      const insetOf = (side) => {
        const cutOut = Number.parseInt(padding.getPropertyValue(`padding-${side}`), 10)
        return Math.max(0, cutOut - Math.max(0, beside[side]))
      }
      const insets = Object.fromEntries(SIDES.map((side) => [side, insetOf(side)]))
      onInsetsChange({ nativeEvent: { insets, frame: { x, y, width, height } } })
    })
    observer.observe(view.current)
    observer.observe(probe, { box: 'border-box' })
    return () => {
      observer.disconnect()
      probe.remove()
    }
  }, [onInsetsChange])
  return createElement(View, { ref: view, style }, children)
}
