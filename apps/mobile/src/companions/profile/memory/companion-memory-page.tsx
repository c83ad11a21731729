/*
 * Shows a companion's memory as a list that can be searched, with a single entry laid over it
 * while one is open. The CompanionMemory store holds the words, the list and the open entry;
 * typing changes the words there, and that starts a delayed refresh from here. Groups and their
 * entries are flattened into the rows of one FlatList. The list stays mounted beneath an open
 * entry.
 */
import { type ComponentProps, useEffect, useMemo } from 'react'
import { FlatList, ScrollView, StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { withKeys } from '@/lib/with-keys'
import { hiddenContentStyle } from '@/platform/views/hidden-content'
import { resolveRemoteText } from '@/resources/remote-text'
import { spacing } from '@/theme/tokens'
import { ContextSheetNote } from '@/ui/context-sheet/context-sheet-rows'
import { SearchField } from '@/ui/text/search-field'
import type { CompanionMemory } from './companion-memory'
import { type CompanionMemoryEntry, companionMemoryGroups } from './memory-entries'
import { MemoryEntryPage } from './memory-entry-page'
import { EntryRow, GroupHeading } from './memory-rows'

interface PageProps {
  memory: CompanionMemory
  /** The companion uses what it remembers. */
  isEnabled: boolean
  online: boolean
  /** Another one when something about the companion has changed. */
  revision: string
  /** How the sheet wants its contents to scroll. */
  scroll: Omit<ComponentProps<typeof FlatList<{ key: string; item: Item }>>, 'data' | 'renderItem'>
}
/**
 * Headings and entries share one flat array, as FlatList renders rows, not nested groups.
 * `isFirst` marks the row right below a heading.
 */
type Item =
  | { kind: 'group'; id: string; title: string; count: number }
  | { kind: 'entry'; id: string; entry: CompanionMemoryEntry; isFirst: boolean }

/** A pause this long ends a word that is searched for. */
const TYPING_MS = 200

/** What a companion remembers, of which there may be thousands, and one of them at a time. */
export function CompanionMemoryPage({ memory, isEnabled, online, revision, scroll }: PageProps) {
  const { t, language } = useTranslation()
  const { list, query, hasFailed, entry } = useStore(memory.state)
  // biome-ignore lint/correctness/useExhaustiveDependencies: other words, or another state, find something else
  useEffect(() => {
    // Nothing is read while offline; coming back changes `online`, which runs this again.
    if (!online) return undefined
    // The first reading starts at once, later ones after the pause: three letters typed quickly
    // set three timers, of which only the last fires. The list is looked up in the store rather
    // than used from the render, because as a dependency each new list would start another
    // refresh.
    const timer = setTimeout(
      () => void memory.refresh().catch(() => undefined),
      memory.state.get().list ? TYPING_MS : 0,
    )
    // Stops a refresh that is still waiting, not one that has begun.
    return () => clearTimeout(timer)
  }, [memory, query, online, revision])
  const items = useMemo(() => {
    // The group is part of an entry's id, so an entry listed in two groups gets two ids: "a:7" and
    // "b:7".
    const shown = companionMemoryGroups(list, language).flatMap(({ id, title, count, entries }): Item[] => [
      { kind: 'group', id, title, count },
      ...entries.map((one, at): Item => ({ kind: 'entry', id: `${id}:${one.id}`, entry: one, isFirst: at === 0 })),
    ])
    return withKeys(shown, ({ id }) => id)
  }, [list, language])
  // The computer words the placeholder, so there is none until a list has been read.
  const placeholder = list?.panels.find(({ primitive }) => primitive === 'search')?.placeholder
  const text = (key: string) => t(`devices.companionProfile.${key}`)
  // The first reason that applies wins: offline, failed, still loading, then nothing found or
  // nothing there. An empty list shows it in each case; above existing rows it appears only when
  // they may be out of date, offline or after a failure.
  const note = !online
    ? t('devices.resources.hostOffline')
    : hasFailed
      ? text('readFailed')
      : !list
        ? t('devices.resources.loading')
        : text(query.trim() ? 'memoryNotFound' : 'memoryEmpty')
  return (
    <View style={styles.pages}>
      {/* It keeps its place while one of them is looked at. */}
      <View style={[styles.pages, entry ? hiddenContentStyle : null]}>
        <SearchField
          label={text('memorySearch')}
          placeholder={resolveRemoteText(placeholder, language)}
          value={query}
          onChange={memory.search}
          style={styles.search}
          testID="companionMemory.search"
        />
        <FlatList
          {...scroll}
          data={items}
          initialNumToRender={12}
          keyExtractor={({ key }) => key}
          ListHeaderComponent={
            items.length > 0 && (hasFailed || !online) ? <ContextSheetNote text={note} /> : undefined
          }
          ListEmptyComponent={<ContextSheetNote text={note} testID="companionMemory.note" />}
          renderItem={({ item: { item } }) =>
            item.kind === 'group' ? (
              <GroupHeading title={item.title} count={item.count} />
            ) : (
              <EntryRow {...item} isDimmed={!isEnabled} onPress={() => memory.open(item.entry.resourceId)} />
            )
          }
          windowSize={5}
        />
      </View>
      {entry ? (
        <ScrollView
          key={entry.resourceId}
          contentContainerStyle={scroll.contentContainerStyle}
          keyboardShouldPersistTaps="handled"
          style={StyleSheet.absoluteFill}
        >
          <MemoryEntryPage entry={entry} online={online} />
        </ScrollView>
      ) : null}
    </View>
  )
}

const styles = StyleSheet.create({
  pages: { flex: 1 },
  search: { marginHorizontal: 20, marginBottom: spacing.sm },
})
