/*
 * Shows the model picker as one sheet with three pages: the models, the sources to narrow them by,
 * and the options of a single model. useModelPicker supplies the data; this component holds the
 * page, the filter and the query, and builds the list from them. Choosing a row runs as a change
 * through transact, and the sheet closes once onSelect reports success. Moving between pages goes
 * through leave, which also clears the messages of the last change. The list of models stays
 * mounted beneath the other pages.
 */
import { useDeferredValue, useEffect, useMemo, useRef, useState } from 'react'
import { ScrollView, View } from 'react-native'
import { isChannelRefused } from 'tamber-shared/remote-errors'
import { useTranslation } from '@/i18n/use-translation'
import { describeRemoteError } from '@/labels/errors/remote-error-copy'
import { useSteadyCallback } from '@/lib/use-steady-callback'
import { hiddenContentStyle } from '@/platform/views/hidden-content'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { ContextSheetError } from '@/ui/context-sheet/context-sheet-rows'
import { Text } from '@/ui/text/text'
import type { KnownProviders } from '../providers/use-device-providers'
import type { UnifiedPickerRow } from '../unified/picker-types'
import type { RowSource } from '../unified/rows'
import {
  ALL_SOURCES,
  FAVORITES,
  itemKey,
  type PickerItem,
  pickerItems,
  prepareSearch,
  steadyItems,
} from './picker-list'
import { PickerModels } from './picker-models'
import { PickerOptionsPage } from './picker-options-page'
import type { ModelPickerProps } from './picker-props'
import { ModelRow } from './picker-rows'
import { PickerSearchBar } from './picker-search'
import { PickerSources } from './picker-sources'
import { useModelPicker } from './use-model-picker'

/**
 * The options page keeps the source and row as they were when it was opened, so it can be drawn
 * without looking them up in the list again.
 */
type Page = { kind: 'models' | 'sources' } | { kind: 'options'; source: RowSource; row: UnifiedPickerRow }
/**
 * One shared object, so going to the models while already there sets the same state and causes no
 * change.
 */
const MODELS: Page = { kind: 'models' }
/** So many rows are in sight when the sheet opens. */
const IN_SIGHT = 8

/** Each model once, whoever can run it and wherever it is: favorites, this computer's, and those from elsewhere. */
export function UnifiedModelPickerSheet({ directory, ...props }: ModelPickerProps & { directory: KnownProviders }) {
  const { visible, disabled = false, onClose, onSelect, testID = 'models' } = props
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const picker = useModelPicker(props, directory)
  const { sources, favorites, live, changes, preferences, nameOf, filterOf } = picker
  const [page, setPage] = useState(MODELS)
  const [filter, setFilter] = useState(ALL_SOURCES)
  const [query, setQuery] = useState('')
  // Starts afresh on opening rather than on closing, so the content doesn't jump back to the list
  // while the sheet is on its way out.
  useEffect(() => {
    if (!visible) return
    setPage(MODELS)
    setFilter(ALL_SOURCES)
    setQuery('')
  }, [visible])
  // What prepareSearch returns becomes the effect's cleanup, run when the sheet closes or the
  // sources change.
  useEffect(() => (visible ? prepareSearch(sources) : undefined), [visible, sources])
  // Typing comes first, the list follows as fast as it can.
  const wanted = useDeferredValue(query)
  // Names depend on quotas and so change identity when quotas do. Leaving them out while nothing
  // is searched spares the list a rebuild at each such update.
  const searchedNames = wanted ? nameOf : null
  // The list last shown, held in a ref because it is compared against but must not cause a render
  // itself.
  const shown = useRef<readonly PickerItem[]>([])
  const items = useMemo(() => {
    const search = searchedNames && { text: wanted, nameOf: searchedNames }
    // The former list goes in along with the new one, so that steadyItems can relate the two; its
    // result becomes the former list of the next round.
    shown.current = steadyItems(shown.current, pickerItems({ favorites, sources, filter, search }))
    return shown.current
  }, [favorites, sources, filter, wanted, searchedNames])

  const leave = useSteadyCallback((next: Page) => {
    // Withdraws the running change's claim to be heard, so its outcome isn't reported on the page
    // that follows. The change itself goes on, and busy stays set until it ends.
    changes.leave()
    setPage(next)
  })
  const openSources = useSteadyCallback(() => leave({ kind: 'sources' }))
  // Shared by the pinned current model and the list, so both behave alike. Hooks are called inside
  // this literal, so it has to be built on each render, without a condition or an early return
  // before it.
  const face = {
    ...{ context: picker.context, quotaOf: picker.quotaOf, now: picker.now, busy: changes.busy || disabled },
    onOptions: useSteadyCallback((row: UnifiedPickerRow, source: RowSource) => leave({ kind: 'options', source, row })),
    onSelect: useSteadyCallback((row: UnifiedPickerRow) => {
      // The model is already in force, so there is nothing to save and the tap just closes the
      // sheet.
      if (row.selected) onClose()
      else
        void changes.transact(async () => {
          // Names the fields to pass on, so nothing else that the row's config may hold reaches
          // the caller.
          const { providerId, modelId, agent, effort, fast } = row.config
          // On false the sheet stays open, and the caller can explain itself through props.error.
          // A rejected promise is caught by transact and shown as 'saveFailed'. Returning null
          // means there is no notice to show.
          if (await onSelect({ providerId, modelId, agent, effort, fast }, row.remoteDevice)) onClose()
          return null
        })
    }),
  }

  const { error: favoritesError } = preferences
  // A refused channel isn't counted as a failure here, and favorites that are already present are
  // shown without complaint.
  const lacksFavorites = favoritesError && !isChannelRefused(favoritesError) && favorites.length === 0
  // The picker's own last failure comes first, then the caller's. Trouble with favorites is
  // mentioned just where they are being looked at.
  const failure =
    changes.error ?? props.error ?? (lacksFavorites && filter === FAVORITES ? t('models.unified.syncFailed') : null)
  // Loading outranks an error, and an error outranks the plain statement that nothing was found,
  // which would mislead while the computers couldn't be asked.
  const emptyText = directory.loading
    ? t('models.picker.loadingDefault')
    : (describeRemoteError(directory.error) ?? t(`models.picker.${wanted ? 'noResults' : 'emptyDefault'}`))
  const isList = page.kind === 'models'
  // Covers the items at index 0 to 7. If the current model stands at index 8 or later, it is
  // pinned above the list, provided there is no query and no filter; searching would make its
  // absence from the results unclear.
  const isLiveInSight = items.slice(0, IN_SIGHT).some((item) => itemKey(item) === live?.key)
  return (
    <ContextSheet
      visible={visible}
      title={page.kind === 'options' ? page.source.entry.displayName : t('models.picker.title')}
      onClose={onClose}
      onBack={isList ? undefined : () => leave(MODELS)}
      initialSnap="full"
      pinnedTop={
        isList ? (
          <>
            <PickerSearchBar
              {...{ query, testID }}
              onChangeQuery={setQuery}
              filter={filterOf(filter)}
              onOpenSources={openSources}
            />
            {failure ? <ContextSheetError text={failure} /> : null}
            {live && !query && filter === ALL_SOURCES && !isLiveInSight ? (
              <>
                <Text style={styles.caption}>{t('models.unified.currentConfiguration')}</Text>
                <ModelRow {...face} isAlone source={live} testID={`${testID}.current`} />
              </>
            ) : null}
          </>
        ) : undefined
      }
      renderScrollContent={(scroll) => (
        <View style={styles.pages}>
          {/* It keeps its place while something else is looked at. */}
          <View style={[styles.pages, isList ? null : hiddenContentStyle]}>
            <PickerModels {...face} {...{ items, emptyText, nameOf, scroll, testID }} onOpenSources={openSources} />
          </View>
          {isList ? null : (
            <ScrollView
              contentContainerStyle={scroll.contentContainerStyle}
              keyboardShouldPersistTaps="handled"
              style={styles.layer}
            >
              {page.kind === 'options' ? (
                <PickerOptionsPage
                  {...{ picker, ...page }}
                  agents={props.agents}
                  refusal={props.error ?? null}
                  testID={`${testID}.options`}
                />
              ) : (
                <PickerSources
                  filters={[ALL_SOURCES, FAVORITES, ...sources.map(({ id }) => id)].map(filterOf)}
                  value={filter}
                  onChange={(id) => {
                    // The filter and the page are set in the same handler, so React shows the
                    // narrowed list in one step.
                    setFilter(id)
                    leave(MODELS)
                  }}
                  testID={`${testID}.source`}
                />
              )}
            </ScrollView>
          )}
        </View>
      )}
      testID={testID}
    />
  )
}

/**
 * A page other than the models lies over the hidden list instead of sharing the height with it, so
 * the list keeps its size.
 */
const createStyles = (colors: Palette) =>
  ({
    caption: {
      ...textStyles.footnote,
      fontWeight: fontWeight.semibold,
      color: colors.textTertiary,
      paddingTop: spacing.sm,
    },
    pages: { flex: 1 },
    layer: { position: 'absolute', top: 0, bottom: 0, left: 0, right: 0 },
  }) as const
