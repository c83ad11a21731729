/*
 * Shows a strip with a pencil, a label, an optional hint and a cancel button. It keeps no state of
 * its own: the caller supplies the texts, decides when the strip is shown and ends the edit in
 * onCancel.
 */
import { Pencil, X } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'

interface ComposerEditStripProps {
  /**
   * Cut to one line, whereas the hint below it may wrap.
   */
  label: string
  /** What sending will undo. */
  hint?: string | null
  /**
   * Blocks the cancel button alone; label and hint stay as they are.
   */
  disabled?: boolean
  onCancel: () => void
}

/** Says that the composer holds an older message, and leads back. */
export function ComposerEditStrip({ label, hint, disabled, onCancel }: ComposerEditStripProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // The button has no padding of its own; hitSlop adds 12 on each side, so its touch area is 24
  // wider and higher than the glyph.
  return (
    <View style={styles.strip} testID="composer.editStrip">
      <Pencil size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
      <View style={styles.words}>
        <Text numberOfLines={1} style={styles.label}>
          {label}
        </Text>
        {hint ? <Text style={styles.hint}>{hint}</Text> : null}
      </View>
      <Touchable
        accessibilityLabel={t('composer.edit.cancel')}
        disabled={disabled}
        hitSlop={12}
        onPress={onCancel}
        testID="composer.editCancel"
      >
        <X size={iconSize.glyph} strokeWidth={iconStroke.medium} color={colors.textSecondary} />
      </Touchable>
    </View>
  )
}

/**
 * The words take all the room between the two icons, which keeps the cancel button at the far edge
 * however short the label is.
 */
const createStyles = (colors: Palette) =>
  ({
    strip: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, paddingHorizontal: spacing.sm },
    words: { flex: 1, minWidth: 0 },
    label: { ...textStyles.footnote, fontWeight: fontWeight.medium, color: colors.textPrimary },
    hint: { ...textStyles.caption, color: colors.textSecondary },
  }) as const
