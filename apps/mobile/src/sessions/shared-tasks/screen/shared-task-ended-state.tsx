/*
 * Shows a centred, unchanging message that the user's part in a shared task has ended, with a
 * button back to the tasks. It keeps no state and reads nothing about the task: the parent decides
 * when to render it and, through `onReturnToTasks`, where the button leads.
 */
import { Square } from 'lucide-react-native'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Text } from '@/ui/text/text'

/** The task goes on without this user, or not at all. */
export function SharedTaskEndedState({ onReturnToTasks }: { onReturnToTasks: () => void }) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.block} testID="sharedTask.ended">
      <View style={styles.badge}>
        <Square size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
      </View>
      <Text accessibilityRole="header" style={styles.title}>
        {t('sharedTask.ended')}
      </Text>
      <Text style={styles.body}>{t('sharedTask.accessEndedBody')}</Text>
      <MainWindowActionButton
        action={{
          label: t('sharedTask.returnToTasks'),
          tone: 'primary',
          onPress: onReturnToTasks,
          testID: 'sharedTask.returnToTasks',
        }}
      />
    </View>
  )
}

/**
 * Used as both width and height, so that the pill radius rounds the frame into a circle; unequal
 * sides would give an oblong.
 */
const BADGE = 56

/**
 * Colours have to come from the `colors` argument to follow the theme. `as const` keeps values
 * such as 'center' as literal types, which the style props accept where a plain `string` would
 * fail to compile.
 */
const createStyles = (colors: Palette) =>
  ({
    block: {
      flex: 1,
      alignItems: 'center',
      justifyContent: 'center',
      gap: spacing.lg,
      padding: spacing.xl,
      backgroundColor: colors.surface,
    },
    badge: {
      width: BADGE,
      height: BADGE,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    title: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary, textAlign: 'center' },
    body: { ...textStyles.bodySmall, maxWidth: 280, color: colors.textSecondary, textAlign: 'center' },
  }) as const
