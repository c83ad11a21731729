/*
 * Draws the round button that floats over the home list and begins a new task. It takes its
 * height, gap and side inset from the composer's geometry, so the two share one position. The list
 * reserves HOME_NEW_TASK_SIZE below its entries, which is why the size is exported: a button of
 * another size would no longer match that space.
 */
import { SquarePen } from 'lucide-react-native'
import { View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import { composerGeometry } from '@/sessions/composer/dock/composer-geometry'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { playHaptic } from '@/ui/play-haptic'

/** The button stands where a task has its composer. */
export const HOME_NEW_TASK_SIZE = composerGeometry.pillHeight

export function HomeNewTaskButton({ onPress }: { onPress: () => void }) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { bottom } = useSafeAreaInsets()
  // The safe area is added to the gap here because it is known only at render time, while the rest
  // of the place is fixed in the styles.
  return (
    <View style={[styles.place, { bottom: bottom + composerGeometry.restingGap }]}>
      <HomeHeaderGlassButton
        accessibilityLabel={t('devices.list.a11y.newRemoteConversation')}
        prominent
        size={HOME_NEW_TASK_SIZE}
        onPress={() => {
          // Played before the handler runs, so the touch is answered before any navigation starts.
          playHaptic('commit')
          onPress()
        }}
        testID="home.newChatButton"
      >
        <SquarePen size={iconSize.xxl} strokeWidth={iconStroke.regular} color={colors.ctaText} />
      </HomeHeaderGlassButton>
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    place: {
      position: 'absolute',
      right: composerGeometry.horizontalInset,
      borderRadius: radius.pill,
      boxShadow: `0 8px 24px ${colors.floatingShadow}`,
    },
  }) as const
