/*
 * Draws the search sheet over a conversation: a field, a counter with previous and next buttons,
 * and at times a button for earlier messages. It holds no search state: query, hits and position
 * come in as props, and each edit, move or close goes back out through a callback. The caller has
 * to hand the changed values in again for the sheet to show them.
 */
import { ChevronDown, ChevronUp, type LucideIcon } from 'lucide-react-native'
import { type ReactNode, useContext } from 'react'
import { StyleSheet, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Touchable } from '@/ui/buttons/touchable'
import { SheetModal } from '@/ui/sheets/sheet-modal'
import { SheetGrabber } from '@/ui/sheets/sheet-surface'
import { SearchField } from '@/ui/text/search-field'
import { Text } from '@/ui/text/text'
import { FloatingSheetContext } from '@/ui/window/pane-viewport'
import { buildSearchLoadEarlierAction } from '../../history-view/reads/older-messages'

export interface SessionSearchSheetProps {
  visible: boolean
  /**
   * Limits the surface as a whole, the grabber and the bottom padding included.
   */
  sheetMaxHeight: number
  query: string
  /**
   * Zero disables both move buttons and makes the counter read 0 / 0.
   */
  hitCount: number
  /** From 0; -1 without hits. */
  activeIndex: number
  /**
   * Goes with `loadingEarlier`, the query and the presence of hits into the decision on the button
   * for earlier messages.
   */
  hasOlderMessages: boolean
  loadingEarlier: boolean
  /**
   * Receives the whole text, not the change.
   */
  onChangeQuery: (query: string) => void
  /**
   * Carries only a direction; which hit comes next, also at either end, is for the caller to
   * decide.
   */
  onMove: (direction: 'previous' | 'next') => void
  onLoadEarlier: () => void
  /**
   * Called for a press on the backdrop as well as for a close request from the modal.
   */
  onClose: () => void
}

/** Searches the conversation behind it: the hit that it stands at is shown there. */
export function SessionSearchSheet(props: SessionSearchSheetProps) {
  const { visible, query, hitCount, activeIndex, onChangeQuery, onMove, onClose } = props
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // The result decides whether the button appears and what it says. Its `disabled` is also used as
  // `busy`, so the button looks at work whenever it can't be pressed.
  const earlier = buildSearchLoadEarlierAction({
    ...{ query, hasHits: hitCount > 0 },
    ...{ hasOlderMessages: props.hasOlderMessages, loading: props.loadingEarlier },
  })
  // A query of spaces counts as empty and gets the hint. Otherwise the position is counted from 1:
  // index 2 of 5 hits reads 3 / 5. Without hits the 0 is written out, not derived from the index.
  const counter = !query.trim()
    ? t('session.screen.searchEnterKeyword')
    : `${hitCount > 0 ? activeIndex + 1 : 0} / ${hitCount}`
  return (
    <SheetModal
      visible={visible}
      keyboardAvoiding
      leavesViewClear
      onBackdropPress={onClose}
      onRequestClose={onClose}
      backdropTestID="search.backdrop"
    >
      <Surface maxHeight={props.sheetMaxHeight}>
        <SheetGrabber variant="tasksheet" />
        <Text accessibilityRole="header" style={styles.title}>
          {t('session.screen.searchTitle')}
        </Text>
        <View style={styles.panel} testID="session.searchPanel">
          <SearchField
            autoFocus
            label={t('session.screen.searchPlaceholder')}
            value={query}
            onChange={onChangeQuery}
            testID="session.searchInput"
            clearTestID="session.searchClearButton"
          />
          <View style={styles.row}>
            <Text accessibilityLiveRegion="polite" style={styles.counter} testID="session.searchCounter">
              {counter}
            </Text>
            <IconButton
              icon={ChevronUp}
              label={t('session.screen.searchPrevious')}
              disabled={hitCount === 0}
              onPress={() => onMove('previous')}
              testID="session.searchPreviousButton"
            />
            <IconButton
              icon={ChevronDown}
              label={t('session.screen.searchNext')}
              disabled={hitCount === 0}
              onPress={() => onMove('next')}
              testID="session.searchNextButton"
            />
          </View>
          {earlier.visible ? (
            <MainWindowActionButton
              action={{
                ...{ label: earlier.label, accessibilityLabel: earlier.accessibilityLabel },
                ...{ disabled: earlier.disabled, busy: earlier.disabled, onPress: props.onLoadEarlier },
                testID: 'session.searchLoadEarlierButton',
              }}
            />
          ) : null}
        </View>
      </Surface>
    </SheetModal>
  )
}

/**
 * The sheet's body in two shapes. Floating, it has all corners rounded and needs no safe area
 * inset; at the bottom edge of the screen it adds the inset to its padding and drops the lower
 * border. With an inset of 34 the bottom padding is thus 34 plus `spacing.md`, and floating just
 * `spacing.md`.
 */
function Surface({ maxHeight, children }: { maxHeight: number; children: ReactNode }) {
  const styles = useThemedStyles(createStyles)
  const { bottom } = useSafeAreaInsets()
  const floating = useContext(FloatingSheetContext)
  return (
    <View
      style={[
        styles.sheet,
        { maxHeight, paddingBottom: (floating ? 0 : bottom) + spacing.md },
        floating ? { borderRadius: radius.container } : { borderBottomWidth: 0 },
      ]}
      testID="search.sheet"
    >
      {children}
    </View>
  )
}

/**
 * All but icon and label are passed on to `Touchable` as they are.
 */
interface IconButtonProps {
  icon: LucideIcon
  label: string
  onPress: () => void
  disabled?: boolean
  testID: string
}

/**
 * The button shows no text, so `label` is what a screen reader has to go by. The icon is renamed
 * because JSX takes a lowercase tag for a built-in element. The style follows the spread and so
 * can't be replaced by a passed prop.
 */
function IconButton({ icon: Icon, label, ...button }: IconButtonProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable accessibilityLabel={label} {...button} style={styles.icon}>
      <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
    </Touchable>
  )
}

/**
 * The sheet rounds only its top corners here; `Surface` adds the rest when it floats. The counter
 * takes the free width and so pushes the buttons to the end of the row, and its digits are equally
 * wide, so the text doesn't shift while stepping through hits.
 */
const createStyles = (colors: Palette) =>
  ({
    sheet: {
      gap: spacing.sm,
      paddingTop: spacing.sm,
      paddingHorizontal: 20,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.sheetSurface,
      borderTopLeftRadius: radius.container,
      borderTopRightRadius: radius.container,
    },
    title: {
      ...textStyles.body,
      fontWeight: fontWeight.semibold,
      color: colors.textPrimary,
      textAlign: 'center',
      lineHeight: 44,
    },
    panel: { gap: spacing.sm },
    row: { flexDirection: 'row', alignItems: 'center' },
    counter: {
      ...textStyles.footnote,
      flex: 1,
      color: colors.textSecondary,
      fontVariant: ['tabular-nums'],
      paddingLeft: spacing.md,
    },
    icon: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center' },
  }) as const
