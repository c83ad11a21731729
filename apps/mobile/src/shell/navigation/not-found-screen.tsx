/*
 * Shows a centred notice for an address without a screen, with one button that drops a pending
 * shared-task invitation and then goes home.
 */
import { useRouter } from 'expo-router'
import { View } from 'react-native'
import { SafeAreaView } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import { clearSharedTaskInvitationIntent } from '@/invitations/shared-task-invitation'
import { useTheme } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { MainWindowEmptyState } from '@/ui/notices/empty-state'

/** Where a link ends that leads nowhere in this version of the app. */
export function NotFoundScreen() {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const router = useRouter()
  // The order counts: while an invitation is pending, resolveGateRedirect answers '/' with
  // '/shared-session' for a signed-in user, so going home first would not hold.
  const goHome = () => {
    // An invitation that has no screen would lead straight back here.
    clearSharedTaskInvitationIntent()
    // Replacing rather than pushing keeps this notice out of the history, so going back from home
    // does not return to it.
    router.replace('/')
  }
  return (
    <SafeAreaView style={{ flex: 1, justifyContent: 'center', backgroundColor: colors.surface }}>
      <MainWindowEmptyState
        centered
        title={t('startup.notFound.title')}
        copy={t('startup.notFound.copy')}
        testID="notFound.screen"
      >
        <View style={{ marginTop: spacing.md }}>
          <MainWindowActionButton
            action={{ label: t('startup.notFound.home'), tone: 'primary', onPress: goHome, testID: 'notFound.home' }}
          />
        </View>
      </MainWindowEmptyState>
    </SafeAreaView>
  )
}
