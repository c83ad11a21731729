/*
 * Draws a divider across the list with a button in its middle that opens the origin of a fork. The
 * press handler is optional and goes to the button as it is. The accessibility label and the
 * visible text are separate translations, so both need care when the wording changes.
 */
import { Split } from 'lucide-react-native'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { MessageListActionButton } from './list-action-button'

/** Everything above came from the task that this one branched from. */
export function ForkOriginMarker({ onOpenForkOrigin }: { onOpenForkOrigin?: () => void }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  return (
    <View style={styles.row} testID="message.forkOrigin">
      <View style={styles.line} />
      <MessageListActionButton
        accessibilityLabel={t('message.renderer.openForkOrigin')}
        onPress={onOpenForkOrigin}
        testID="message.forkOriginButton"
      >
        <View style={styles.face}>
          <Split size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
          <Text style={styles.label}>{t('message.renderer.viewForkOrigin')}</Text>
        </View>
      </MessageListActionButton>
      <View style={styles.line} />
    </View>
  )
}

/**
 * Stands outside the component so that the styles hook gets the same function on every render. The
 * two lines each take flex 1 and so share the leftover width equally, which keeps the button
 * centred however long the translated label is.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { flexDirection: 'row', alignItems: 'center', gap: spacing.md },
    line: { flex: 1, height: StyleSheet.hairlineWidth, backgroundColor: colors.border },
    face: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: 44 },
    label: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
