/*
 * Shows the digits to compare while the owner's decision is awaited, with a spinner and a note
 * below them. It only displays: the code comes from the caller, and nothing here checks it.
 */
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, monoFont, radius, spacing, textStyles } from '@/theme/tokens'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'

/** Two people, or two screens of one person, compare the digits: only then is it this phone that is let in. */
export function VerifyCode({ code }: { code: string }) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  // The label puts spaces between the digits, so '4821' becomes '4 8 2 1' and a screen reader
  // doesn't take it for one number. The system's font scale is capped at 1.2, which lets the size
  // of 40 grow to 48 at most.
  return (
    <View style={styles.block}>
      <Text style={styles.words}>{t('relay.join.compare')}</Text>
      <View style={styles.frame}>
        <Text
          accessibilityLabel={code.split('').join(' ')}
          maxFontSizeMultiplier={1.2}
          selectable
          style={styles.code}
          testID="relayJoin.verifyCode"
        >
          {code}
        </Text>
      </View>
      <View style={styles.waiting}>
        <Spinner />
        <Text accessibilityLiveRegion="polite" style={styles.note}>
          {t('relay.join.waiting')}
        </Text>
      </View>
    </View>
  )
}

/**
 * Used twice below, as spacing and as negative margin. Without the margin the 16 behind the last
 * digit would count as width, and the centred digits would sit 8 too far left.
 */
const LETTER_SPACING = 16

const createStyles = (colors: Palette) =>
  ({
    block: { gap: spacing.lg },
    words: { ...textStyles.bodySmall, color: colors.textPrimary },
    frame: {
      alignItems: 'center',
      paddingVertical: spacing.lg,
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.chatCodeBorder,
      backgroundColor: colors.chatCodeSurface,
    },
    code: {
      fontSize: 40,
      lineHeight: 48,
      fontFamily: monoFont,
      fontWeight: fontWeight.bold,
      letterSpacing: LETTER_SPACING,
      // The last figure has its space behind it, too.
      marginRight: -LETTER_SPACING,
      color: colors.textPrimary,
    },
    waiting: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: spacing.sm },
    note: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
