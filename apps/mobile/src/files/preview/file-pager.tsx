import { type ComponentRef, type ReactNode, useEffect, useRef, useState } from 'react'
import { FlatList, View } from 'react-native'
import type { MarkdownPageSwipe } from '@/sessions/rich-text/pages/page-swipes'

export interface PageState {
  /** Fetch it. */
  isActive: boolean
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
  const list = useRef<ComponentRef<typeof FlatList<Page>>>(null)
  const index = Math.max(
    0,
    pages.findIndex(({ key }) => key === current),
  )
  const width = size?.width ?? 0
  const turnTo = (next: number) => {
    const page = pages[next]
    if (page && page.key !== current) onTurn(page.key)
  }
  const place = useRef(-1)
  useEffect(() => {
    if (!width || place.current === index * width) return
    place.current = index * width
    list.current?.scrollToOffset({ offset: index * width, animated: false })
  }, [index, width])
  return (
    <View style={{ flex: 1 }} onLayout={({ nativeEvent }) => setSize(nativeEvent.layout)}>
      {size ? (
        <FlatList
          ref={list}
          horizontal
          pagingEnabled
          data={pages}
          extraData={[current, renderPage]}
          keyExtractor={({ key }) => key}
          getItemLayout={(_, at) => ({ index: at, length: width, offset: at * width })}
          initialScrollIndex={index}
          initialNumToRender={1}
          windowSize={3}
          maxToRenderPerBatch={1}
          showsHorizontalScrollIndicator={false}
          onScroll={({ nativeEvent }) => {
            const offset = nativeEvent.contentOffset.x
            const next = Math.round(offset / width)
            // Half a page on the way is no decision.
            if (Math.abs(offset - next * width) > 2) return
            place.current = next * width
            turnTo(next)
          }}
          scrollEventThrottle={32}
          renderItem={({ item, index: at }) => (
            <View style={{ width, height: size.height }}>
              {Math.abs(at - index) <= 1 ? (
                <PagerPage isCurrent={at === index}>
                  {(state) => renderPage(item, state, (swipe) => turnTo(index + (swipe === 'next' ? 1 : -1)))}
                </PagerPage>
              ) : null}
            </View>
          )}
        />
      ) : null}
    </View>
  )
}

/** What was fetched for a page stays with it while the user looks at its neighbour. */
function PagerPage({ isCurrent, children }: { isCurrent: boolean; children: (state: PageState) => ReactNode }) {
  const [wasCurrent, setWasCurrent] = useState(isCurrent)
  if (isCurrent && !wasCurrent) setWasCurrent(true)
  return children({ isActive: isCurrent || wasCurrent, isVisible: isCurrent })
}
