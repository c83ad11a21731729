import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useThemedStyles } from '@/theme/theme-provider'
import { ComposerActivityPill, makeComposerActivityPillStyles } from './composer-activity-pill'
import { useSlowSendVisible } from './use-slow-send-visible'

/** For a screen without a task yet: what a send that takes long is waiting for. */
export function SlowSendNotice({ startedAt, phase }: { startedAt: number | null; phase: string }) {
  const styles = useThemedStyles(makeComposerActivityPillStyles)
  const { t } = useTranslation()
  if (!useSlowSendVisible(startedAt)) return null
  return (
    <View pointerEvents="none" style={styles.composerActivityStatus} testID="session.slowSendNotice">
      <ComposerActivityPill label={t(`session.new.slowSend.${phase}`)} live />
    </View>
  )
}
