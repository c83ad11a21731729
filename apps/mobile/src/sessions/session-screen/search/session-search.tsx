/*
 * Connects the search sheet to the open conversation. Hits are derived from its items and the
 * query; the position is kept not as an index but as the key of the shown item in `shownItem`.
 * Typing and moving write that key, and the next render finds the index from it.
 */
import { useLocalSearchParams } from 'expo-router'
import { useMemo, useState } from 'react'
import { useStore } from '@/lib/use-store'
import { nextMessageSearchIndex } from '../../conversation/items/message-search'
import { findMobileMessageSearchHits } from '../../history-view/rows/render-item-search'
import { useSessionScreen } from '../session-screen-context'
import { useSessionShellLayout } from '../use-shell-layout'
import { SessionSearchSheet } from './session-search-sheet'
import { useSessionHistorySearch } from './use-session-history-search'

/**
 * One shared array, so that a closed search selects the same value each time and the memo of the
 * hits holds.
 */
const NO_ITEMS: never[] = []

/** The search of an open conversation, and where it stands. */
export function SessionSearch() {
  const { conversation, older, shownItem } = useSessionScreen()
  const route = useLocalSearchParams<{ search?: string; searchKey?: string }>()
  const [visible, setVisible] = useSessionHistorySearch(route.search, route.searchKey)
  // Nobody reads the conversation for a search that is not open.
  const items = useStore(conversation, (shown) => (visible ? (shown?.items ?? NO_ITEMS) : NO_ITEMS))
  const hasOlder = useStore(conversation, (shown) => shown?.hasOlder === true)
  const isLoadingOlder = useStore(conversation, (shown) => shown?.isLoadingOlder === true)
  const { sheetMaxHeight } = useSessionShellLayout()
  const [query, setQuery] = useState('')
  const shownKey = useStore(shownItem)
  const hits = useMemo(() => findMobileMessageSearchHits(items, query), [items, query])
  // By its row: earlier messages that come in push the others back.
  const shownAt = hits.findIndex(({ itemKey }) => itemKey === shownKey)
  // If the shown item is no hit, the last one counts as active: index 4 of 5, or -1 without hits,
  // as the sheet expects.
  const active = shownAt < 0 ? hits.length - 1 : shownAt

  // An index outside the list, such as -1, clears the shown item.
  const show = (at: number, among = hits) => shownItem.set(among[at]?.itemKey ?? null)
  const search = (next: string) => {
    setQuery(next)
    // `hits` still belongs to the previous query until the next render, so the new ones are found
    // here.
    const found = findMobileMessageSearchHits(items, next)
    // The newest comes first: that is where the reader is.
    show(found.length - 1, found)
  }
  return (
    <SessionSearchSheet
      visible={visible}
      sheetMaxHeight={sheetMaxHeight}
      query={query}
      hitCount={hits.length}
      activeIndex={active}
      hasOlderMessages={hasOlder}
      loadingEarlier={isLoadingOlder}
      onChangeQuery={search}
      onMove={(direction) => show(nextMessageSearchIndex(hits.length, active, direction))}
      onLoadEarlier={() => void older.loadEarlier()}
      onClose={() => {
        setVisible(false)
        // The query stays for the next opening; only the shown item is cleared.
        shownItem.set(null)
      }}
    />
  )
}
