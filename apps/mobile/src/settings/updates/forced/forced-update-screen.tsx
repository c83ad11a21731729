/*
 * Shows the blocking notice: a title, a text made from the target and one button that opens the
 * installation. While mounted it keeps the recheck going, which can replace or clear the target in
 * the store. It has no way past of its own and goes only when its parent stops rendering it.
 */
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Text } from '@/ui/text/text'
import { openBundleInstall, updateTextOf } from '../packages/open-update'
import type { ForcedUpdateTarget } from '../packages/release-manifests'
import { useForcedUpdateRecheck } from './forced-update-recheck'

/** Stands in place of the app until it is updated, or until the update service no longer asks for that. */
export function ForcedUpdateScreen({ target }: { target: ForcedUpdateTarget }) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  // Called without a channel, so the device's channel is worked out at each render; a different
  // one restarts the recheck.
  useForcedUpdateRecheck()
  return (
    <View style={styles.screen} testID="update.forced">
      <Text accessibilityRole="header" style={styles.title}>
        {t('update.forcedTitle')}
      </Text>
      <Text style={styles.text}>{updateTextOf(target)}</Text>
      <MainWindowActionButton
        action={{
          tone: 'primary',
          label: t('update.goUpdate'),
          onPress: () => openBundleInstall(target),
          testID: 'update.forced.action',
        }}
      />
    </View>
  )
}

/**
 * The const assertion at the end keeps values such as 'center' as literals; widened to string they
 * would not fit the style types.
 */
const createStyles = (colors: Palette) =>
  ({
    screen: {
      flex: 1,
      alignItems: 'center',
      justifyContent: 'center',
      gap: spacing.lg,
      padding: spacing.xl,
      backgroundColor: colors.surface,
    },
    title: { ...textStyles.title, fontWeight: fontWeight.semibold, textAlign: 'center', color: colors.textPrimary },
    text: { ...textStyles.bodySmall, maxWidth: 420, textAlign: 'center', color: colors.textSecondary },
  }) as const
