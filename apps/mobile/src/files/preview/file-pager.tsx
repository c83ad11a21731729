/*
 * Lays files out as full-width pages in a horizontal scroller and mounts just the current one and
 * its direct neighbours. The parent owns `current`: a finished swipe reports a key through
 * `onTurn`, and the new `current` comes back as a new index. A layout effect then scrolls to that
 * index unless the scroller already stands there.
 */
import { type ComponentRef, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { ScrollView, View } from 'react-native'
import type { MarkdownPageSwipe } from '@/sessions/rich-text/pages/page-swipes'

export interface PageState {
  /** Fetch it. */
  isActive: boolean
  /**
   * True for the page in front alone, whereas `isActive` remains true after the page has been
   * left.
   */
  isVisible: boolean
}

interface FilePagerProps<Page extends { key: string }> {
  pages: readonly Page[]
  current: string
  onTurn: (key: string) => void
  renderPage: (page: Page, state: PageState, onPageSwipe: (swipe: MarkdownPageSwipe) => void) => ReactNode
}

/** Files beside each other. Only the one in front is fetched; when their folder changes, it stays in front. */
export function FilePager<Page extends { key: string }>({ pages, current, onTurn, renderPage }: FilePagerProps<Page>) {
  const [size, setSize] = useState<{ width: number; height: number } | null>(null)
  const scroller = useRef<ComponentRef<typeof ScrollView>>(null)
  // An unknown `current` gives -1 from `findIndex`, which becomes the first page.
  const index = Math.max(
    0,
    pages.findIndex(({ key }) => key === current),
  )
  const width = size?.width ?? 0
  const turnTo = (next: number) => {
    // Past either end there is no page, so a swipe from within the first or last one does nothing.
    const page = pages[next]
    if (page && page.key !== current) onTurn(page.key)
  }
  // The offset last scrolled to or settled on. It starts at -1, which no page has, so the first
  // effect with a width always scrolls.
  const place = useRef(-1)
  useLayoutEffect(() => {
    // After a swipe `place` already matches, so the scroller is left alone; a file added before
    // the current one or a new width changes the product and moves it.
    if (!width || place.current === index * width) return
    place.current = index * width
    scroller.current?.scrollTo({ x: index * width, animated: false })
  }, [index, width])
  // Spacers replace the unmounted pages, so offsets stay index * width. With index 3 of 10, pages
  // 2 to 4 are mounted, between spacers of 2 and 5 widths.
  const first = Math.max(0, index - 1)
  const near = pages.slice(first, index + 2)
  return (
    <View style={{ flex: 1 }} onLayout={({ nativeEvent }) => setSize(nativeEvent.layout)}>
      {size ? (
        <ScrollView
          ref={scroller}
          horizontal
          pagingEnabled
          contentOffset={{ x: index * width, y: 0 }}
          showsHorizontalScrollIndicator={false}
          onScroll={({ nativeEvent }) => {
            const offset = nativeEvent.contentOffset.x
            const next = Math.round(offset / width)
            // Half a page on the way is no decision, nor is a place measured before the phone turned.
            if (Math.abs(offset - next * width) > 2 || Math.abs(nativeEvent.layoutMeasurement.width - width) > 1) return
            // Must be noted before `turnTo`, or the effect that follows the new index would scroll
            // again.
            place.current = next * width
            turnTo(next)
          }}
          scrollEventThrottle={32}
        >
          <View key="before" style={{ width: first * width }} />
          {near.map((page, at) => (
            <View key={`page ${page.key}`} style={{ width, height: size.height }}>
              <PagerPage isCurrent={first + at === index}>
                {(state) => renderPage(page, state, (swipe) => turnTo(index + (swipe === 'next' ? 1 : -1)))}
              </PagerPage>
            </View>
          ))}
          <View key="after" style={{ width: (pages.length - first - near.length) * width }} />
        </ScrollView>
      ) : null}
    </View>
  )
}

/** What was fetched for a page stays with it while the user looks at its neighbour. */
function PagerPage({ isCurrent, children }: { isCurrent: boolean; children: (state: PageState) => ReactNode }) {
  const [wasCurrent, setWasCurrent] = useState(isCurrent)
  // Setting state while rendering is allowed here because the condition turns false at once. It
  // never goes back, but is lost when the page moves out of the mounted neighbourhood.
  if (isCurrent && !wasCurrent) setWasCurrent(true)
  return children({ isActive: isCurrent || wasCurrent, isVisible: isCurrent })
}
