/*
 * Draws group headers and model rows as siblings in one virtualized list, told apart by `kind`.
 * What the rows share, such as quotas, the time and the busy state, travels beside the items and
 * is also given to the list as `extraData`. Without that, a change in it would not reach rows
 * whose items stayed the same.
 */
import { type ComponentProps, memo } from 'react'
import { FlatList } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { poolQuota } from '../unified/quota-texts'
import { itemKey, type PickerItem } from './picker-list'
import { GroupHeader, ModelRow, type ModelRowProps } from './picker-rows'
import type { ModelPicker } from './use-model-picker'

interface ModelsProps
  extends Pick<ModelPicker, 'nameOf'>,
    Pick<ModelRowProps, 'context' | 'quotaOf' | 'now' | 'busy' | 'onSelect' | 'onOptions'> {
  /**
   * Should stay the same array while nothing in it changes: `memo` compares props by identity, and
   * a new array makes the list go through its items again.
   */
  items: readonly PickerItem[]
  emptyText: string
  onOpenSources: () => void
  /** How the sheet wants its contents to scroll. */
  scroll: Omit<ComponentProps<typeof FlatList<PickerItem>>, 'data' | 'renderItem'>
  testID: string
}

/** The models, of which there may be thousands: only what is in sight is worked out. */
export const PickerModels = memo(function PickerModels({ items, emptyText, scroll, testID, ...face }: ModelsProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  // These two are for the headers; the rest is spread into each row. `face` itself is a new object
  // at each render, but `memo` lets a render through only when some prop or hook value has
  // changed.
  const { nameOf, onOpenSources, ...row } = face
  const draw = ({ item }: { item: PickerItem }) => {
    if (item.kind === 'row')
      return (
        <ModelRow {...row} source={item.row} separator={item.separator} testID={`${testID}.model.${item.row.key}`} />
      )
    // A null source marks the favorites, which can come from several providers and so have no
    // quota of their own to show.
    const { source } = item
    return (
      <GroupHeader
        title={source ? nameOf(source.catalog, source.providerId) : t('models.unified.favorites')}
        quota={source ? poolQuota(row.quotaOf(source.catalog.deviceId, source.providerId), row.now) : undefined}
        onOpenSources={onOpenSources}
        testID={`${testID}.${item.key}`}
      />
    )
  }
  return (
    <FlatList
      {...scroll}
      data={items}
      extraData={face}
      initialNumToRender={9}
      keyExtractor={itemKey}
      ListEmptyComponent={<Text style={styles.nothing}>{emptyText}</Text>}
      renderItem={draw}
      maxToRenderPerBatch={4}
      updateCellsBatchingPeriod={32}
      windowSize={3}
    />
  )
})

const createStyles = (colors: Palette) =>
  ({
    nothing: { ...textStyles.bodySmall, color: colors.textSecondary, textAlign: 'center', paddingVertical: spacing.xl },
  }) as const
