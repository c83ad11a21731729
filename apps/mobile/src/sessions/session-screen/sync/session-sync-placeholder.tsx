/*
 * Draws a single row in place of a conversation: a text that says whether a sync is running or
 * awaited, and a sync button if the caller passes onSync. It keeps no state of its own; `loading`
 * alone switches the text, the icon and whether the button can be pressed.
 */
import { RefreshCw } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'

/** Stands where the conversation will be, as long as the phone has nothing of it. */
export function SessionSyncPlaceholder({ loading, onSync }: { loading: boolean; onSync?: () => void }) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // While loading, the button keeps its place and size and only swaps its icon for a spinner, so
  // the row does not shift and another press starts nothing.
  return (
    <View style={styles.row} testID="session.unsyncedState">
      <Text style={styles.title}>{t(`session.screen.${loading ? 'syncingSession' : 'awaitingSync'}`)}</Text>
      {onSync ? (
        <Touchable
          accessibilityLabel={t('session.screen.resync')}
          disabled={loading}
          hitSlop={7}
          onPress={onSync}
          style={styles.button}
          testID="session.unsyncedSyncButton"
        >
          {loading ? (
            <Spinner size={iconSize.md} />
          ) : (
            <RefreshCw size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
          )}
        </Touchable>
      ) : null}
    </View>
  )
}

/**
 * The button is 30 wide and high, and its hitSlop of 7 on each side makes the touch area 44 (7 +
 * 30 + 7), so change the two together. `as const` keeps values such as 'row' as literal types,
 * which the style types ask for.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    title: { ...textStyles.body, color: colors.textSecondary },
    button: { width: 30, height: 30, alignItems: 'center', justifyContent: 'center' },
  }) as const
