import { useCallback, useDeferredValue, useEffect, useMemo, useState } from 'react'
import { FlatList, ScrollView, View } from 'react-native'
import { isChannelRefused } from 'tamber-shared/remote-errors'
import { useAuth } from '@/auth/auth-context'
import { useTranslation } from '@/i18n/use-translation'
import { describeRemoteError } from '@/labels/errors/remote-error-copy'
import { hiddenContentStyle } from '@/platform/views/hidden-content'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { ContextSheetError } from '@/ui/context-sheet/context-sheet-rows'
import { Text } from '@/ui/text/text'
import { useMobileModelPreferences } from '../favorites/use-model-preferences'
import type { KnownProviders } from '../providers/use-device-providers'
import { useMobileModelQuotas } from '../quotas/use-model-quotas'
import type { MobileModelConfig } from '../unified/model-config'
import type { UnifiedPickerRow, UnifiedSourceFilter } from '../unified/picker-types'
import { poolQuota, sourceQuota } from '../unified/quota-texts'
import { buildRow, favoriteSources, isLiveSource, providerMarkOf, type RowSource } from '../unified/rows'
import { ALL_SOURCES, FAVORITES, type PickerItem, pickerItems } from './picker-list'
import { PickerOptionsPage } from './picker-options-page'
import type { ModelPickerProps } from './picker-props'
import { GroupHeader, ModelRow } from './picker-rows'
import { PickerSearchBar } from './picker-search'
import { PickerSources } from './picker-sources'
import { providerLabel, type QuotaOf, sourceTitle } from './source-names'
import { usePickerChanges } from './use-picker-changes'
import { usePickerSources } from './use-picker-sources'
import { useRowContext } from './use-row-context'

type Page = { kind: 'models' | 'sources' } | { kind: 'options'; source: RowSource; row: UnifiedPickerRow }
const MODELS: Page = { kind: 'models' }
/** So many rows are in sight when the sheet opens. */
const IN_SIGHT = 8

/** Each model once, whoever can run it and wherever it is: favorites, this computer's, and those from elsewhere. */
export function UnifiedModelPickerSheet({ directory, ...props }: ModelPickerProps & { directory: KnownProviders }) {
  const { visible, deviceId, use, disabled = false, onClose, onSelect, testID = 'models' } = props
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const { user } = useAuth()
  const [page, setPage] = useState(MODELS)
  const [filter, setFilter] = useState(ALL_SOURCES)
  const [query, setQuery] = useState('')

  const scope = JSON.stringify([user?.id ?? '', deviceId, ...(use ? [use] : [])])
  const preferences = useMobileModelPreferences(deviceId, scope, visible)
  const { remote, groups, selection, catalogs, sources } = usePickerSources(props, directory, preferences.engines)
  const { context, remember } = useRowContext(props, selection, preferences.engines)
  const quotas = useMobileModelQuotas(scope, visible, directory.providers, remote, props.subscriptionTaskId)
  const { now } = quotas
  const quotaOf = useCallback<QuotaOf>(
    (place, providerId) => quotas.quotaOf(place ?? deviceId, providerId),
    [quotas, deviceId],
  )
  const changes = usePickerChanges(!disabled)

  useEffect(() => {
    if (!visible) return
    setPage(MODELS)
    setFilter(ALL_SOURCES)
    setQuery('')
  }, [visible])

  const { favorites } = preferences
  const favoriteRows = useMemo(() => favoriteSources(favorites, catalogs), [favorites, catalogs])
  const live = useMemo(() => {
    const delivering = sources.find(({ catalog, providerId }) => catalog.sourceId === providerId)
    return delivering?.rows.find((row) => isLiveSource(row, selection))
  }, [sources, selection])
  const liveConfig = useMemo(() => live && buildRow(live, context).config, [live, context])

  const wanted = useDeferredValue(query)
  const nameOf = useCallback(
    (...[catalog, providerId]: Parameters<typeof sourceTitle>) => sourceTitle(catalog, providerId, quotaOf, groups),
    [quotaOf, groups],
  ) as (catalog: RowSource['catalog'], providerId: string) => string
  const items = useMemo(
    () => pickerItems({ favorites: favoriteRows, sources, filter, query: wanted, nameOf }),
    [favoriteRows, sources, filter, wanted, nameOf],
  )

  const isLiveInSight = items.findIndex(({ key }) => key === live?.key) < IN_SIGHT

  /** A task in a group of accounts stays with the one that serves it now. */
  const apply = (row: UnifiedPickerRow, config: MobileModelConfig): Promise<boolean> => {
    const place = row.remoteDevice?.deviceId ?? null
    const isGrouped = selection !== props.selection && selection?.agentDeviceId === place
    const serving = isGrouped && selection?.providerId === config.providerId ? props.selection : null
    if (!serving) return onSelect(config, row.remoteDevice)
    const { providerId, agentDeviceId } = serving
    const name = remote.find((catalog) => catalog.deviceId === agentDeviceId)?.name ?? ''
    return onSelect({ ...config, providerId }, agentDeviceId ? { deviceId: agentDeviceId, name } : undefined)
  }
  const select = (row: UnifiedPickerRow) => {
    if (row.selected) onClose()
    else
      void changes.transact(async () => {
        const { providerId, modelId, agent, effort, fast } = row.config
        if (await onSelect({ providerId, modelId, agent, effort, fast }, row.remoteDevice)) onClose()
        return null
      })
  }
  const leave = (next: Page) => {
    changes.leave()
    setPage(next)
  }

  const filterOf = (id: string): UnifiedSourceFilter => {
    if (id === FAVORITES) return { id, label: t('models.unified.favorites') }
    const source = sources.find((known) => known.id === id)
    if (!source) return { id: ALL_SOURCES, label: t('models.unified.all') }
    const { catalog, providerId } = source
    const quota = sourceQuota(quotaOf(catalog.deviceId, providerId), now)
    const label = providerLabel(catalog, providerId, quotaOf, groups)
    return {
      ...{ id, label: nameOf(catalog, providerId), providerMark: providerMarkOf(catalog, providerId) },
      ...(quota ? { quota } : {}),
      ...(catalog.deviceId === null
        ? {}
        : { remote: { deviceId: catalog.deviceId, deviceName: catalog.name, providerLabel: label } }),
    }
  }

  const row = (source: RowSource, key: string, face: { separator?: boolean; isAlone?: boolean }) => (
    <ModelRow
      {...{ source, context, quotaOf, now, ...face }}
      busy={changes.busy || disabled}
      onSelect={select}
      onOptions={(opened) => leave({ kind: 'options', source, row: opened })}
      testID={`${testID}.${key}`}
    />
  )
  const draw = ({ item }: { item: PickerItem }) => {
    if (item.kind === 'row') return row(item.row, `model.${item.key}`, { separator: item.separator })
    const { source } = item
    return (
      <GroupHeader
        title={source ? nameOf(source.catalog, source.providerId) : t('models.unified.favorites')}
        quota={source ? poolQuota(quotaOf(source.catalog.deviceId, source.providerId), now) : undefined}
        onOpenSources={() => leave({ kind: 'sources' })}
        testID={`${testID}.${item.key}`}
      />
    )
  }

  const { error: favoritesError } = preferences
  const failure =
    changes.error ??
    props.error ??
    (favoritesError && !isChannelRefused(favoritesError) && favorites.length === 0 && filter === FAVORITES
      ? t('models.unified.syncFailed')
      : null)
  const emptyText = directory.loading
    ? t('models.picker.loadingDefault')
    : directory.error
      ? describeRemoteError(directory.error)
      : t(`models.picker.${wanted ? 'noResults' : 'emptyDefault'}`)
  const isList = page.kind === 'models'
  const title = page.kind === 'options' ? page.source.entry.displayName : t('models.picker.title')
  return (
    <ContextSheet
      visible={visible}
      title={title}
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
              onOpenSources={() => leave({ kind: 'sources' })}
            />
            {failure ? <ContextSheetError text={failure} /> : null}
            {live && !query && filter === ALL_SOURCES && !isLiveInSight ? (
              <>
                <Text style={styles.caption}>{t('models.unified.currentConfiguration')}</Text>
                {row(live, 'current', { isAlone: true })}
              </>
            ) : null}
          </>
        ) : undefined
      }
      renderScrollContent={(scroll) => (
        <View style={styles.pages}>
          <FlatList
            {...scroll}
            data={items}
            extraData={draw}
            initialNumToRender={12}
            keyExtractor={({ key }) => key}
            ListEmptyComponent={<Text style={styles.nothing}>{emptyText}</Text>}
            renderItem={draw}
            style={[scroll.style, isList ? null : hiddenContentStyle]}
            windowSize={7}
          />
          {isList ? null : (
            <ScrollView
              contentContainerStyle={scroll.contentContainerStyle}
              keyboardShouldPersistTaps="handled"
              style={styles.layer}
            >
              {page.kind === 'options' ? (
                <PickerOptionsPage
                  {...{ context, remember, preferences, changes, apply }}
                  agents={props.agents}
                  source={page.source}
                  row={page.row}
                  live={liveConfig ?? null}
                  refusal={props.error ?? null}
                  testID={`${testID}.options`}
                />
              ) : (
                <PickerSources
                  filters={[ALL_SOURCES, FAVORITES, ...sources.map(({ id }) => id)].map(filterOf)}
                  value={filter}
                  onChange={(id) => {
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
    nothing: { ...textStyles.bodySmall, color: colors.textSecondary, textAlign: 'center', paddingVertical: spacing.xl },
  }) as const
