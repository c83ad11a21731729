/*
 * Turns the measured width of a conversation's view into the width of its rows. The pane's width
 * serves until the first layout; from then on each measurement is weighed against the current
 * width before the column is computed from it.
 */
import { useCallback, useState } from 'react'
import { type LayoutChangeEvent, useWindowDimensions } from 'react-native'
import { usePaneViewport } from '@/ui/window/pane-viewport'
import { nextSettledContentWidth } from '../message-content-layout'
import { buildMobileReadableViewportLayout } from './view-layouts'

/** How wide a conversation's rows are drawn within the view that has `onLayout`. */
export function useReadableWidth() {
  const [width, setWidth] = useState(usePaneViewport().width)
  const { height: screenHeight } = useWindowDimensions()
  const { contentWidth } = buildMobileReadableViewportLayout({ screenWidth: width, screenHeight })
  const onLayout = useCallback(({ nativeEvent: { layout } }: LayoutChangeEvent) => {
    // The updater form reads the current width, so the callback needs no dependencies and stays
    // the same function.
    setWidth((current) => nextSettledContentWidth(current, layout.width))
  }, [])
  return { width, contentWidth, onLayout }
}
