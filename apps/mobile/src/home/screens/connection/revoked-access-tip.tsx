/*
 * Shows a modal card that names the computer and offers to close or to retry. It holds no state:
 * the name decides whether it is visible, the retrying flag makes the retry button busy, and
 * presses go back to the owner, who closes the card by setting the name to null.
 */
import { Lock, X } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Touchable } from '@/ui/buttons/touchable'
import { ModalCard } from '@/ui/sheets/modal-card'
import { Text } from '@/ui/text/text'

interface TipProps {
  /** Null while the tip is not shown; empty for a computer without a name. */
  deviceName: string | null
  /**
   * The owner sets this for as long as its retry runs; nothing here tracks the promise.
   */
  retrying: boolean
  onRetry(): void
  onClose(): void
}

/** Says why a computer cannot be chosen that took the phone's access away. */
export function RevokedAccessTip({ deviceName, retrying, onRetry, onClose }: TipProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Visibility tests for null, not for emptiness: null hides the card, while an empty name shows
  // it with the general wording. That fallback uses || because ?? would let the empty string
  // through.
  return (
    <ModalCard
      visible={deviceName !== null}
      onRequestClose={onClose}
      style={styles.card}
      testID="home.revokedTip"
      backdropTestID="home.revokedTip.backdrop"
    >
      <View style={styles.top}>
        <Lock size={iconSize.xl} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
        <Touchable accessibilityLabel={t('devices.list.a11y.close')} hitSlop={8} onPress={onClose}>
          <X size={iconSize.action} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
        </Touchable>
      </View>
      <Text accessibilityRole="header" style={styles.title}>
        {t('devices.list.revoked.title')}
      </Text>
      <Text style={styles.body}>
        {t('devices.list.revoked.body', { deviceName: deviceName || t('devices.list.thisComputer') })}
      </Text>
      <MainWindowActionButton
        action={{
          label: t('devices.list.revoked.retry'),
          ...{ tone: 'primary', busy: retrying, onPress: onRetry, testID: 'home.revokedTip.retry' },
        }}
      />
    </ModalCard>
  )
}

/**
 * The body's bottom margin adds to the card's gap, so the button stands further off than the texts
 * do from each other.
 */
const createStyles = (colors: Palette) =>
  ({
    card: { maxWidth: 400, gap: spacing.md },
    top: { flexDirection: 'row', justifyContent: 'space-between', alignItems: 'flex-start' },
    title: { ...textStyles.title, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    body: { ...textStyles.bodySmall, color: colors.textSecondary, marginBottom: spacing.sm },
  }) as const
