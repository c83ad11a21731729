/*
 * Gives the picker its search field and the button that shows which source the list is narrowed
 * to. The texts and the filter are owned by the caller: typing goes out through onChangeQuery, and
 * a tap on the button merely asks for the page of sources. The mark of a source is drawn by a
 * component of its own, which the list of sources uses too, so that both show the same face.
 */
import { LayoutGrid, Star } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { SearchField } from '@/ui/text/search-field'
import { Text } from '@/ui/text/text'
import { MobileProviderMark } from '../marks/provider-mark'
import type { UnifiedSourceFilter } from '../unified/picker-types'
import { FAVORITES } from './picker-list'

/**
 * The query is controlled: the field shows what the caller passes back, so onChangeQuery has to
 * store the text.
 */
interface SearchBarProps {
  query: string
  onChangeQuery: (query: string) => void
  filter: UnifiedSourceFilter
  onOpenSources: () => void
  /**
   * A prefix: the parts append '.search', '.clearSearch' and '.sourceButton' to it.
   */
  testID: string
}

/** Finds a model by its name, or by who delivers it. */
export function PickerSearchBar({ query, onChangeQuery, filter, onOpenSources, testID }: SearchBarProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.bar}>
      <ModelSearchField query={query} onChangeQuery={onChangeQuery} testID={testID} />
      <Touchable
        accessibilityLabel={`${t('models.unified.source')}, ${filter.label}`}
        onPress={onOpenSources}
        style={styles.source}
        testID={`${testID}.sourceButton`}
      >
        <SourceMark filter={filter} />
        <Text numberOfLines={1} style={styles.sourceName}>
          {filter.label}
        </Text>
      </Touchable>
    </View>
  )
}

/**
 * Stands apart from the source button, so it can be used where there is no source to choose.
 */
export function ModelSearchField({ query, onChangeQuery, testID }: Omit<SearchBarProps, 'filter' | 'onOpenSources'>) {
  const { t } = useTranslation()
  return (
    <SearchField
      label={t('models.picker.searchAccessibility')}
      placeholder={t('models.picker.searchPlaceholder')}
      value={query}
      onChange={onChangeQuery}
      style={{ flexGrow: 1, flexShrink: 1 }}
      testID={`${testID}.search`}
      clearTestID={`${testID}.clearSearch`}
    />
  )
}

/**
 * Here active changes just the star, which is filled when favorites are chosen; the other marks
 * look the same either way.
 */
export function SourceMark({ filter, active = false }: { filter: UnifiedSourceFilter; active?: boolean }) {
  const { colors } = useTheme()
  const face = { size: iconSize.md, color: colors.textSecondary, strokeWidth: iconStroke.regular }
  // This has to come before the next check: the favorites filter carries no provider mark and
  // would otherwise get the grid that stands for all sources.
  if (filter.id === FAVORITES) return <Star {...face} fill={active ? colors.textSecondary : 'none'} />
  if (!filter.providerMark) return <LayoutGrid {...face} />
  return <MobileProviderMark {...filter.providerMark} remote={filter.remote !== undefined} />
}

/**
 * The button is at most 140 wide and its name may shrink, so a long account name is cut and the
 * search field keeps the rest of the bar.
 */
const createStyles = (colors: Palette) =>
  ({
    bar: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, paddingVertical: spacing.xs },
    source: {
      minHeight: 44,
      maxWidth: 140,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.xs,
      paddingHorizontal: spacing.md,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    sourceName: { ...textStyles.footnote, color: colors.textPrimary, flexShrink: 1 },
  }) as const
