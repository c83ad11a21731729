/*
 * Lays out the bar above the home list: the menu button on the left, a title in the middle and the
 * list's tools on the right. When `plain` is set, the brand name replaces the scope menu and the
 * tools disappear, leaving only the menu button to press. The component keeps no state; menu
 * choices, search and the drawer are reported through callbacks, while the remote desktop button
 * navigates by itself.
 */
import { ChevronDown, Ellipsis, Menu, Search } from 'lucide-react-native'
import type { ComponentProps } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { DISPLAY_BRAND_NAME } from '@/theme/brand'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, navigationChrome, spacing, textStyles } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { FilterReminderDot } from '@/ui/menus/checked-menu-item'
import { NativePullDownMenu } from '@/ui/menus/pull-down-menu'
import type { PullDownMenuAction } from '@/ui/menus/pull-down-menu-action'
import { QuietSyncIndicator } from '@/ui/notices/quiet-sync-indicator'
import { Text } from '@/ui/text/text'
import { HomeDisplayMenu } from '../../data/menus/home-display-menu'
import { RemoteDesktopButton } from './remote-desktop-button'

/**
 * Spread unchanged into the menu components, so these names have to match their props.
 */
interface MenuProps {
  actions: PullDownMenuAction[]
  onAction(id: string): void
}
interface HeaderProps {
  title: string
  /**
   * Visible only beside the scope title; a plain header has no place for the indicator.
   */
  syncing: boolean
  /** There is nothing to choose from or to look through yet: the product's name stands in the middle. */
  plain: boolean
  /**
   * The menu behind the title, which picks the computers that the list covers.
   */
  scope: MenuProps
  /**
   * The menu behind the ellipsis. isFiltering also puts a dot on its button, a reminder that some
   * tasks may be hidden.
   */
  display: MenuProps & { isFiltering: boolean }
  /** Computers whose screens can be opened. */
  screens: ComponentProps<typeof RemoteDesktopButton>['computers']
  onOpenMenu(): void
  /**
   * Out of reach while the header is plain, since its button is not rendered then.
   */
  onSearch(): void
}

/** Which computers the list is about, and everything that changes what it shows. */
export function HomeHeader({ title, syncing, plain, scope, display, screens, onOpenMenu, onSearch }: HeaderProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Common look of the header's icons. Search sets its size after the spread, and that later value
  // wins.
  const icon = { size: iconSize.action, strokeWidth: iconStroke.regular, color: colors.textPrimary }
  return (
    <View style={styles.header}>
      <View style={styles.leading}>
        <HomeHeaderGlassButton
          accessibilityLabel={t('devices.list.a11y.openMenu')}
          onPress={onOpenMenu}
          testID="home.chromeMenu"
        >
          <Menu {...icon} />
        </HomeHeaderGlassButton>
      </View>
      {plain ? (
        <Text
          accessibilityRole="header"
          numberOfLines={1}
          style={[styles.titleText, styles.plainTitle]}
          testID="home.brandTitle"
        >
          {DISPLAY_BRAND_NAME}
        </Text>
      ) : (
        <NativePullDownMenu
          {...scope}
          accessibilityLabel={`${title}, ${t('devices.list.a11y.selectScope')}`}
          testID="devices.title"
          style={styles.scope}
        >
          <View style={styles.title}>
            <Text accessibilityRole="header" numberOfLines={1} style={styles.titleText}>
              {title}
            </Text>
            <ChevronDown size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
            <QuietSyncIndicator active={syncing} />
          </View>
        </NativePullDownMenu>
      )}
      <View style={styles.trailing}>
        {plain ? null : (
          <>
            <HomeHeaderGlassButton
              accessibilityLabel={t('devices.list.a11y.search')}
              onPress={onSearch}
              testID="home.searchButton"
            >
              <Search {...icon} size={iconSize.lg} />
            </HomeHeaderGlassButton>
            <RemoteDesktopButton computers={screens} testID="home.remoteDesktopButton" />
            <HomeDisplayMenu {...display} accessibilityLabel={t('devices.list.a11y.displaySettings')}>
              <Ellipsis {...icon} />
              {display.isFiltering ? <FilterReminderDot offset={styles.dot} testID="home.displayFilterDot" /> : null}
            </HomeDisplayMenu>
          </>
        )}
      </View>
    </View>
  )
}

/**
 * Room for two buttons. The left side starts from this width and the right side never falls below
 * it, so the title sits in the middle while both are equal. When the right side needs more, the
 * title moves off centre.
 */
const SIDE = 2 * navigationChrome.target

/**
 * The left side has a shrink factor of 1,000 against 1 for the scope, so it gives up nearly all
 * the missing width until a single button's target is left. After that the title is cut to one
 * line. The right side has no shrink factor, so its buttons keep their size.
 */
const createStyles = (colors: Palette) =>
  ({
    header: { height: 56, flexDirection: 'row', alignItems: 'center', paddingHorizontal: spacing.xs },
    // The title stands in the middle as long as there is room; then this gives way first.
    leading: { flexBasis: SIDE, flexShrink: 1_000, minWidth: navigationChrome.target, flexDirection: 'row' },
    trailing: { minWidth: SIDE, flexDirection: 'row', justifyContent: 'flex-end' },
    scope: { flexGrow: 1, flexShrink: 1, minWidth: 0, minHeight: navigationChrome.target, justifyContent: 'center' },
    title: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: spacing.xs },
    titleText: { ...textStyles.body, flexShrink: 1, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    plainTitle: { flex: 1, textAlign: 'center' },
    dot: { position: 'absolute', top: -3, right: -3 },
  }) as const
