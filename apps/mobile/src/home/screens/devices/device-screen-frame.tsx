/*
 * Gives the screens about computers a common frame: a header with a way back, a notice when
 * reading failed, and a placeholder for the first reading. It keeps no state of its own and draws
 * from the error, loading flag and refresh function it is handed. The children are rendered in
 * every case, so what was known before stays in view beside a notice.
 */
import { useRouter } from 'expo-router'
import type { ReactNode } from 'react'
import { View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { goBackGuarded } from '@/ui/navigation/go-back-guarded'
import { SimpleStackHeader } from '@/ui/navigation/simple-stack-header'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { ErrorNotice, ErrorNoticeAction } from '@/ui/notices/error-notice'
import type { DeviceManager } from './use-device-management'

interface FrameProps {
  title: string
  /**
   * Just the three members that tell of the reading, so a caller needn't supply the rest of a
   * manager.
   */
  manager: Pick<DeviceManager, 'error' | 'loading' | 'refresh'>
  /** Nothing is known yet that could be shown meanwhile. */
  isEmpty: boolean
  /**
   * A prefix for the parts: "deviceManagement" gives "deviceManagement.screen",
   * "deviceManagement.back" and "deviceManagement.retry".
   */
  testID: string
  /** At the right of the header. */
  button?: ReactNode
  children?: ReactNode
}

/** A screen that stands on the cloud's list of computers: its name, and how the reading goes. */
export function DeviceScreenFrame({ title, manager, isEmpty, testID, button, children }: FrameProps) {
  // Loading alone doesn't bring up the placeholder; isEmpty must hold too, so a refresh of a
  // filled list leaves it undisturbed.
  const { error, loading, refresh } = manager
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const router = useRouter()
  // Only the top inset is dealt with here. Content that reaches the bottom edge has to add that
  // inset itself.
  const { top } = useSafeAreaInsets()
  return (
    <View style={[styles.screen, { paddingTop: top }]} testID={`${testID}.screen`}>
      <SimpleStackHeader
        title={title}
        onBack={() => goBackGuarded(router)}
        backTestID={`${testID}.back`}
        right={button}
      />
      {error ? (
        <ErrorNotice
          accessibilityRole="alert"
          message={error}
          style={styles.notice}
          actions={
            <ErrorNoticeAction
              primary
              busy={loading}
              disabled={loading}
              label={t('devices.management.retry')}
              onPress={refresh}
              testID={`${testID}.retry`}
            />
          }
        />
      ) : null}
      {loading && isEmpty ? <RemoteListSyncingPlaceholder /> : null}
      {children}
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    notice: { marginHorizontal: spacing.lg, marginTop: spacing.lg },
  }) as const
