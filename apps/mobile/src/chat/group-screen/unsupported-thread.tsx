/*
 * Fills the screen with a notice in place of a thread that can't be opened here. The back button,
 * the action button and useBackCloses all get the same handler, so each way out has the group as
 * its goal.
 */
import { type Href, useRouter } from 'expo-router'
import { View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { useBackCloses } from '@/ui/navigation/use-back-closes'
import { MainWindowEmptyState } from '@/ui/notices/empty-state'
import { NativeChromeBackButton } from '../conversation/chat-identity-header'
import { botGroupRoute } from './group-route'
import type { GroupPlace } from './group-screen-context'

/** A link may lead into a thread that its group can't show: from here the way goes to the group. */
export function UnsupportedRemoteThread({ place }: { place: GroupPlace }) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const insets = useSafeAreaInsets()
  const router = useRouter()
  // Replacing takes this notice off the stack, so going back from the group does not lead to it
  // again. It also works when no group screen lies below, as after a link straight into the
  // thread. The cast is needed because the route is put together at run time.
  const toGroup = () => router.replace(botGroupRoute(place, place.groupId) as Href)
  useBackCloses(true, toGroup)
  return (
    <View style={{ flex: 1, paddingTop: insets.top, backgroundColor: colors.surface }}>
      <View style={{ paddingHorizontal: spacing.lg }}>
        <NativeChromeBackButton label={t('shared.back')} onPress={toGroup} testID="botGroup.back" />
      </View>
      <View style={{ flex: 1, justifyContent: 'center' }}>
        <MainWindowEmptyState
          centered
          title={t('groupChat.thread.title')}
          copy={t('groupChat.thread.remoteUnavailable')}
          testID="botGroup.thread.unsupported"
        >
          <MainWindowActionButton
            action={{ label: t('groupChat.thread.backToGroup'), onPress: toGroup, testID: 'botGroup.thread.back' }}
          />
        </MainWindowEmptyState>
      </View>
    </View>
  )
}
