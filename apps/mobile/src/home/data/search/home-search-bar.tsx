/*
 * Draws the search field of the home list: a progress indicator or magnifier, the text input, a
 * clear or close button, and a button that opens the filter menu. The component holds no state of
 * its own. Typed text leaves through onChangeQuery and comes back as query, and a menu choice
 * leaves through onFilterAction as the id of the chosen action. What is searched, and whether a
 * filter counts as active, is decided by the caller.
 */
import { Search, SlidersHorizontal, X } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { FilterReminderDot } from '@/ui/menus/checked-menu-item'
import { NativePullDownMenu } from '@/ui/menus/pull-down-menu'
import type { PullDownMenuAction } from '@/ui/menus/pull-down-menu-action'
import { Spinner } from '@/ui/notices/spinner'
import { TextInput } from '@/ui/text/text-input'

/**
 * Shared by the clear and the filter button so that they match. At 36 they fit into the field's
 * minimum height of 44 with 4 to spare above and below.
 */
const FILTER_BUTTON_SIZE = 36

/**
 * The caller owns the query and must feed each change back, since the input shows just what query
 * says. Without onDismiss there is no way to close the field, and the button at its end appears
 * only while there is text to clear.
 */
interface HomeSearchBarProps {
  query: string
  onChangeQuery(query: string): void
  searching?: boolean
  autoFocus?: boolean
  onDismiss?: () => void
  filterActive: boolean
  filterA11y?: string
  filterActions: PullDownMenuAction[]
  onFilterAction(id: string): void
  padded?: boolean
  testIDs?: Partial<Record<'row' | 'input' | 'clear' | 'filter', string>>
}

/** The field in which all computers' tasks are searched, with the filters behind a button. */
export function HomeSearchBar(props: HomeSearchBarProps) {
  const { query, onChangeQuery, searching = false, onDismiss, filterActive, padded = true, testIDs = {} } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const icon = { size: iconSize.md, strokeWidth: iconStroke.regular }
  // Blanks alone do not count as a query. With "  " typed, the button closes the field if
  // onDismiss is given and is left out otherwise; with " a" it clears the text.
  const hasQuery = query.trim() !== ''
  const filterLabel = props.filterA11y ?? t('devices.list.search.filterA11y')
  return (
    <View style={[styles.row, padded && styles.padded]} testID={testIDs.row ?? 'home.searchRow'}>
      <View style={styles.field}>
        {searching ? (
          <View accessibilityRole="progressbar" aria-busy accessibilityLabel={t('devices.resources.loading')}>
            <Spinner size={iconSize.md} />
          </View>
        ) : (
          <Search {...icon} color={colors.textSecondary} />
        )}
        <TextInput
          accessibilityLabel={t('devices.list.search.placeholder')}
          placeholder={t('devices.list.search.placeholder')}
          placeholderTextColor={colors.textTertiary}
          autoCapitalize="none"
          autoCorrect={false}
          autoFocus={props.autoFocus}
          onChangeText={onChangeQuery}
          style={styles.input}
          testID={testIDs.input ?? 'home.searchInput'}
          value={query}
        />
        {hasQuery || onDismiss ? (
          <HomeHeaderGlassButton
            accessibilityLabel={t(
              hasQuery ? 'devices.detail.search.clearA11y' : 'devices.detail.search.closeInputA11y',
            )}
            onPress={() => (hasQuery ? onChangeQuery('') : onDismiss?.())}
            size={FILTER_BUTTON_SIZE}
            testID={testIDs.clear ?? 'home.searchClearButton'}
          >
            <X {...icon} color={colors.textSecondary} />
          </HomeHeaderGlassButton>
        ) : null}
        <NativePullDownMenu
          accessibilityLabel={filterLabel}
          actions={props.filterActions}
          onAction={props.onFilterAction}
          testID={testIDs.filter ?? 'home.searchFilterButton'}
        >
          <HomeHeaderGlassButton accessibilityLabel={filterLabel} size={FILTER_BUTTON_SIZE}>
            <SlidersHorizontal {...icon} color={filterActive ? colors.textPrimary : colors.textSecondary} />
            {filterActive ? <FilterReminderDot offset={styles.dot} /> : null}
          </HomeHeaderGlassButton>
        </NativePullDownMenu>
      </View>
    </View>
  )
}

/**
 * The field takes the full width of the row, and minWidth 0 lets the input shrink beside the
 * buttons instead of pushing them out when the text is long. The dot sits 3 beyond the top right
 * corner of the filter button.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { flexDirection: 'row' },
    padded: { paddingHorizontal: spacing.lg, paddingVertical: spacing.xs },
    field: {
      flex: 1,
      minHeight: 44,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.sm,
      paddingLeft: spacing.md,
      paddingRight: spacing.xs,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceListExpanded,
    },
    input: { ...textStyles.body, flex: 1, minWidth: 0, paddingVertical: 0, color: colors.textPrimary },
    dot: { position: 'absolute', top: -3, right: -3 },
  }) as const
