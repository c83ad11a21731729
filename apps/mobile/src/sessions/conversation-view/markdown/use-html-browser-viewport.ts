/*
 * Works out the padding that keeps a page out from under insets and keyboard, and a script that
 * tells the page its remaining size. The view's frame in the window and the keyboard's frame are
 * held in state; a change of either, or of the insets, computes both results anew. The caller must
 * put viewRef on the view, since measuring does nothing without it, and can call measure when the
 * view moves for reasons not watched here.
 */
import { type ComponentRef, useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { Keyboard, type KeyboardMetrics, useWindowDimensions, type View, type ViewStyle } from 'react-native'
import { browserViewport, browserViewportScript, type Frame, type Insets } from '../../rich-text/pages/browser-viewport'

const frameOf = ({ screenX, screenY, width, height }: KeyboardMetrics): Frame => ({
  ...{ x: screenX, y: screenY, width, height },
})
/** A keyboard that was never shown lies at the top of the screen. */
const currentKeyboard = (): Frame | null => {
  const metrics = Keyboard.metrics?.()
  return metrics && metrics.screenY !== 0 ? frameOf(metrics) : null
}
/**
 * A null `one` already fails at the first comparison, as undefined never equals a number, so the
 * later reads need no check.
 */
const isSame = (one: Frame | null, other: Frame) =>
  one?.x === other.x && one.y === other.y && one.width === other.width && one.height === other.height

/** Keeps an embedded page clear of bars and keyboard, and tells it how much room it has. */
export function useHtmlBrowserViewport(insets: Insets) {
  const viewRef = useRef<ComponentRef<typeof View>>(null)
  const [frame, setFrame] = useState<Frame | null>(null)
  const [keyboard, setKeyboard] = useState(currentKeyboard)
  const window = useWindowDimensions()
  const measure = useCallback(() => {
    viewRef.current?.measureInWindow((x, y, width, height) => {
      const next = { x, y, width, height }
      // A view without area keeps its last frame. Returning the known object for equal numbers
      // spares a render and the work of the memo below.
      if (width > 0 && height > 0) setFrame((known) => (isSame(known, next) ? known : next))
    })
  }, [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: a window of another size moves what is in it
  useEffect(measure, [measure, window.width, window.height])
  useEffect(() => {
    const subscriptions = [
      Keyboard.addListener('keyboardDidShow', ({ endCoordinates }) => {
        setKeyboard(frameOf(endCoordinates))
        // The view may have moved to make way for the keyboard, so the old frame can't be relied
        // on.
        measure()
      }),
      Keyboard.addListener('keyboardDidHide', () => setKeyboard(null)),
    ]
    return () => {
      for (const subscription of subscriptions) subscription?.remove()
    }
  }, [measure])

  // Taken apart so that the memo depends on four numbers and not on the identity of the insets
  // object.
  const { top, bottom, left, right } = insets
  return useMemo(() => {
    const given = { top, bottom, left, right }
    const viewport = frame && browserViewport(frame, given, keyboard)
    // Until the first measurement the given insets are used as they are. After it, bottom and
    // right are capped by what the frame has left: 300 high, with 50 clear at the top and 400 at
    // the bottom, gets min(400, 250) = 250 below.
    const clear = viewport?.insets ?? given
    const viewportStyle: ViewStyle = {
      paddingTop: clear.top,
      paddingLeft: clear.left,
      paddingBottom: frame ? Math.min(clear.bottom, Math.max(0, frame.height - clear.top)) : clear.bottom,
      paddingRight: frame ? Math.min(clear.right, Math.max(0, frame.width - clear.left)) : clear.right,
    }
    // The page starts at its own 0, 0 and has no insets, because the padding has already taken
    // them off the available size.
    const script = viewport
      ? browserViewportScript(
          browserViewport(
            { x: 0, y: 0, width: viewport.availableWidth, height: viewport.availableHeight },
            { top: 0, bottom: 0, left: 0, right: 0 },
          ),
        )
      : undefined
    return { viewRef, measure, viewportStyle, script, obscuredContentInsets: undefined }
  }, [frame, keyboard, top, bottom, left, right, measure])
}
