/*
 * Supplies the two parts of a sheet that lists the entries of one category: a pinned search field
 * and a virtualized list with a switch for each entry. Only the search text is state here. The
 * selection belongs to the caller, so a switch reports through `onToggle` and moves once
 * `selected` comes back changed.
 */
import { useMemo, useState } from 'react'
import { FlatList } from 'react-native'
import type { CompanionImportCategory, CompanionImportEntry } from 'tamber-shared/companion-import'
import { useTranslation } from '@/i18n/use-translation'
import { spacing } from '@/theme/tokens'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import { ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import type { SheetSurfaceProps } from '@/ui/sheets/sheet-surface'
import { SearchField } from '@/ui/text/search-field'

interface EntriesProps {
  /** Null while none is open. */
  category: CompanionImportCategory | null
  entries: readonly CompanionImportEntry[]
  selected: readonly string[]
  disabled: boolean
  onToggle(entryId: string, isOn: boolean): void
}
type Content = Required<Pick<SheetSurfaceProps, 'pinnedTop' | 'renderScrollContent'>>

/** The things of one kind as a sheet shows them: there may be thousands. */
export function useImportEntries({ category, entries, selected, disabled, onToggle }: EntriesProps): Content {
  const { t } = useTranslation()
  // The text is stored together with the category in which it was typed, so no effect has to clear
  // it when another one opens.
  const [search, setSearch] = useState<{ category: CompanionImportCategory | null; text: string } | null>(null)
  // Text typed in one category yields an empty query in another, and applies again if the first is
  // reopened before anything else is typed.
  const query = search?.category === category ? search.text : ''
  // A set keeps the lookup in each row cheap with a long selection. It is also the list's
  // `extraData`: a new set makes the rows draw again although `data` is the same.
  const chosen = useMemo(() => (category ? new Set(selected) : null), [selected, category])
  const found = useMemo(() => {
    const wanted = query.trim().toLocaleLowerCase()
    // Both sides are lowercased and the query is trimmed. An empty query is part of every name, so
    // it finds the whole category.
    const isFound = (entry: CompanionImportEntry) =>
      entry.category === category && entry.name.toLocaleLowerCase().includes(wanted)
    return category ? entries.filter(isFound) : []
  }, [entries, category, query])
  return {
    pinnedTop: (
      <SearchField
        label={t('devices.companionImport.search')}
        value={query}
        onChange={(text) => setSearch({ category, text })}
        style={{ marginBottom: spacing.sm }}
        testID="companion.import.search"
      />
    ),
    // The sheet's scroll props are spread first, so the list's own props after them win.
    renderScrollContent: (scroll) => (
      <FlatList
        {...scroll}
        data={found}
        extraData={chosen}
        keyExtractor={({ id }) => id}
        renderItem={({ item }) => (
          <ContextSheetRow
            label={item.name}
            trailing={
              <NativeSwitch
                accessibilityLabel={item.name}
                disabled={disabled}
                value={chosen?.has(item.id) === true}
                onValueChange={(isOn) => onToggle(item.id, isOn)}
              />
            }
            testID="companion.import.entry"
          />
        )}
      />
    ),
  }
}
