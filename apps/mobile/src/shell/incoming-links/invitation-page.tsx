import { type Href, useRouter } from 'expo-router'
import { useEffect, useState } from 'react'
import { View } from 'react-native'
import { SafeAreaView } from 'react-native-safe-area-context'
import { useAuth } from '@/auth/auth-context'
import { useTranslation } from '@/i18n/use-translation'
import { appLinkOfInvitationPage } from '@/invitations/invitation-links'
import { parseUrl } from '@/lib/parse-url'
import { mayHaveInstalledApp, openInstalledApp, takePageAddress } from '@/platform/device/page-address'
import { useTheme } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { MainWindowEmptyState } from '@/ui/notices/empty-state'
import { redirectSystemPath } from './redirect-system-path'

/** Follows the link once it is known who is signed in: an invitation taken before would go with the change. */
function useLink(path: string | null): void {
  const router = useRouter()
  const { initialized } = useAuth()
  useEffect(() => {
    if (initialized && path !== null) router.replace((redirectSystemPath({ path, initial: true }) ?? '/') as Href)
  }, [initialized, path, router])
}

/**
 * In the browser an invitation is a page of the app. The token stands in the address only until it has been read here;
 * on a phone, the installed app may take it up instead.
 */
export function InvitationPage({ path }: { path: string }) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const [link] = useState(() => appLinkOfInvitationPage(takePageAddress() ?? ''))
  const [isHere, setHere] = useState(!link || !mayHaveInstalledApp())
  useLink(isHere ? (link ?? path) : null)
  return (
    <SafeAreaView style={{ flex: 1, justifyContent: 'center', backgroundColor: colors.surface }}>
      {isHere || !link ? null : (
        <MainWindowEmptyState centered title={t('sharedTask.invited')} testID="invitation.choice">
          <View style={{ marginTop: spacing.md, gap: spacing.sm }}>
            <MainWindowActionButton
              action={{ label: t('sharedTask.openInApp'), tone: 'primary', onPress: () => openInstalledApp(link) }}
            />
            <MainWindowActionButton
              action={{
                label: t('sharedTask.continueInBrowser'),
                onPress: () => setHere(true),
                testID: 'invitation.continue',
              }}
            />
          </View>
        </MainWindowEmptyState>
      )}
    </SafeAreaView>
  )
}

export const SharedTaskInvitationPage = () => <InvitationPage path="/shared-session" />
export const ProviderShareInvitationPage = () => <InvitationPage path="/provider-share" />

/** An invitation to a group waits beside whatever is open, also through a sign-in. */
export function ChatInvitationPage() {
  const [address] = useState(takePageAddress)
  useLink(address ?? '/')
  return null
}

/** A relay's link as an address of this app. It holds a secret, so it must not stay in the address bar. */
export function RelayJoinPage() {
  const [url] = useState(() => parseUrl(takePageAddress() ?? ''))
  useLink(`/relay/join${url?.search ?? ''}`)
  return null
}
