/*
 * Draws the notice for a conflict: the computer's texts, each under its label, and below them one
 * or two buttons. Nothing is compared or saved here; the caller brings the texts and acts on the
 * choice through the two callbacks.
 */
import { CircleQuestionMark } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionGroup } from '@/ui/buttons/action-group'
import { ErrorNotice } from '@/ui/notices/error-notice'
import { Text } from '@/ui/text/text'

interface BothProps {
  /** What the computer has now, by what it is called. */
  theirs: readonly { label: string; text: string }[]
  /** Missing when there is no place left for it on the computer. */
  onKeepMine?(): void
  /**
   * Required, unlike onKeepMine, so there is a button to press even when the user's own text has
   * nowhere to go.
   */
  onTakeTheirs(): void
  /**
   * Applies to both buttons together, so a caller can hold off a second choice while the first is
   * being carried out.
   */
  disabled: boolean
}

/** The same was changed here and on the computer: the user sees both and says which one stays. */
export function BothTexts({ theirs, onKeepMine, onTakeTheirs, disabled }: BothProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const text = (key: string) => t(`devices.companionProfile.${key}`)
  // Labels double as React keys, so they have to differ within theirs. Without onKeepMine the
  // first button is left out altogether instead of being shown disabled.
  return (
    <ErrorNotice
      message={text('changedThere')}
      icon={<CircleQuestionMark size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.statusAwaiting} />}
      style={styles.card}
      testID="companion.conflict"
    >
      <View style={styles.texts}>
        {theirs.map(({ label, text: theirText }) => (
          <View key={label}>
            <Text style={styles.label}>{label}</Text>
            <Text selectable numberOfLines={12} style={styles.text} testID="companion.conflict.theirs">
              {theirText}
            </Text>
          </View>
        ))}
      </View>
      <MainWindowActionGroup
        primaryActions={[
          ...(onKeepMine
            ? [{ label: text('keepMine'), disabled, onPress: onKeepMine, testID: 'companion.conflict.mine' }]
            : []),
          { label: text('takeTheirs'), disabled, onPress: onTakeTheirs, testID: 'companion.conflict.take' },
        ]}
      />
    </ErrorNotice>
  )
}

/**
 * Takes the palette as an argument so that the colours follow the theme, and stands outside the
 * component so that it stays the same function on every render.
 */
const createStyles = (colors: Palette) =>
  ({
    card: { marginTop: spacing.md },
    texts: { gap: spacing.sm, paddingBottom: spacing.sm },
    label: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.textTertiary },
    text: { ...textStyles.bodySmall, color: colors.textPrimary },
  }) as const
