import { createElement, useEffect, useRef } from 'react'
import type { WindowLayoutViewProps } from './window-layout-types'

interface Segment {
  x: number
  y: number
  width: number
  height: number
}

/** The parts into which a fold or hinge divides the window, as far as the browser tells. */
const readSegments = (): readonly Segment[] =>
  (window as { viewport?: { segments?: readonly Segment[] | null } }).viewport?.segments ?? []

/** What lies between two parts; a fold without width is a line. */
function divisionBetween(first: Segment, second: Segment): Segment {
  if (second.y >= first.y + first.height) {
    const y = first.y + first.height
    return { x: 0, y, width: innerWidth, height: second.y - y }
  }
  const x = first.x + first.width
  return { x, y: 0, width: second.x - x, height: innerHeight }
}

function WindowSegments({ onGeometryChange }: WindowLayoutViewProps) {
  const report = useRef(onGeometryChange)
  report.current = onGeometryChange
  useEffect(() => {
    let last = '[]'
    const read = () => {
      const segments = readSegments()
      // The window's size is only asked for where something divides it: that has the whole page laid out.
      if (segments.length < 2 && last === '[]') return
      const regions = segments.slice(1).map((segment, at) => ({
        ...divisionBetween(segments[at] as Segment, segment),
        kind: 'division',
      }))
      const geometry = { width: innerWidth, height: innerHeight, regions }
      const text = JSON.stringify(regions.length > 0 ? geometry : [])
      if (text === last) return
      last = text
      report.current({ nativeEvent: geometry })
    }
    read()
    const folds = matchMedia('(vertical-viewport-segments: 2), (horizontal-viewport-segments: 2)')
    window.addEventListener('resize', read)
    folds.addEventListener('change', read)
    return () => {
      window.removeEventListener('resize', read)
      folds.removeEventListener('change', read)
    }
  }, [])
  return null
}

/** Reports folds and hinges; null where the browser knows of none. */
export const WindowLayoutView: typeof import('./window-layout').WindowLayoutView =
  typeof window !== 'undefined' && 'viewport' in window ? (props) => createElement(WindowSegments, props) : null
