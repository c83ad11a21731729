import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { iconSize } from '@/theme/tokens'
import { useDelayedConnectionNotice } from './connection-notice-delay'
import { Spinner } from './spinner'

/** A small ring beside a title while its content is being brought up to date. */
export function QuietSyncIndicator({ active, immediate = false }: { active: boolean; immediate?: boolean }) {
  const { t } = useTranslation()
  const visible = useDelayedConnectionNotice(active, immediate)
  if (!visible) return null
  return (
    <View
      accessible
      accessibilityLabel={t('deviceLink.recovery.syncing')}
      aria-busy
      pointerEvents="none"
      style={{ flexShrink: 0 }}
      testID="connection.quietSync"
    >
      <Spinner size={iconSize.md} />
    </View>
  )
}
