/*
 * Wraps the native scroll view and keeps its latest measures in a ref, so that scrolling renders
 * nothing by itself. Scroll events replace all three numbers, while layout and content changes
 * replace one each. Either way the ref is updated before the callback runs, so `metrics()` agrees
 * with what the callback was given.
 */
import { type ComponentRef, useImperativeHandle, useRef } from 'react'
import { type NativeScrollEvent, type NativeSyntheticEvent, ScrollView, View } from 'react-native'
import type { MeasuredRowProps, ScrollAreaProps, ScrollMetrics } from './scroll-area-types'

/**
 * `rowsKey` is taken out so that it doesn't reach the native view, which holds the place by
 * itself.
 */
export function ScrollArea({ children, onScroll, onResize, onHand, style, ref, rowsKey: _, ...view }: ScrollAreaProps) {
  const scrollView = useRef<ComponentRef<typeof ScrollView>>(null)
  const metrics = useRef<ScrollMetrics>({ contentHeight: 0, offsetY: 0, viewportHeight: 0 })
  useImperativeHandle(ref, () => ({
    metrics: () => metrics.current,
    // `metrics` still shows the old offset until a scroll event reports the new one.
    scrollTo: (y, animated = false) => scrollView.current?.scrollTo({ y, animated }),
    measure: () =>
      new Promise((resolve) => {
        // Without a mounted view there is nothing to measure, and the caller gets null instead of
        // waiting forever.
        if (!scrollView.current) return resolve(null)
        scrollView.current.measureInWindow((_x, top, _width, height) => resolve({ top, bottom: top + height }))
      }),
  }))
  const resized = (change: Partial<ScrollMetrics>) => {
    // Merges into the last known values: if the layout reports 600 first, `contentHeight` is still
    // 0 in that call.
    metrics.current = { ...metrics.current, ...change }
    onResize(metrics.current)
  }
  const read = ({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>) => {
    metrics.current = {
      contentHeight: nativeEvent.contentSize.height,
      offsetY: nativeEvent.contentOffset.y,
      viewportHeight: nativeEvent.layoutMeasurement.height,
    }
    onScroll(metrics.current)
  }
  return (
    <ScrollView
      {...view}
      ref={scrollView}
      keyboardDismissMode="on-drag"
      keyboardShouldPersistTaps="handled"
      // The first child is the space that stands for the rows above.
      maintainVisibleContentPosition={{ minIndexForVisible: 1 }}
      onContentSizeChange={(_width, contentHeight) => resized({ contentHeight })}
      onLayout={({ nativeEvent }) => resized({ viewportHeight: nativeEvent.layout.height })}
      onMomentumScrollBegin={() => onHand('coast')}
      onMomentumScrollEnd={() => onHand('rest')}
      onScroll={read}
      onScrollBeginDrag={() => onHand('drag')}
      onScrollEndDrag={() => onHand('rest')}
      scrollEventThrottle={16}
      style={style}
    >
      {children}
    </ScrollView>
  )
}

/** A direct child of the area that tells its height. */
export function MeasuredRow({ children, onHeight }: MeasuredRowProps) {
  return <View onLayout={({ nativeEvent }) => onHeight(nativeEvent.layout.height)}>{children}</View>
}
