/*
 * Asks whether to join the relay of a link, and warns first if others might read along. The
 * warning is worked out from the link and the phone's network preferences alone, without asking
 * the relay. Joining is left to onJoin; without a sign-in the main button leads to the login
 * screen instead, and the way on that the parent passes in stays available in both cases.
 */
import { useRouter } from 'expo-router'
import { TriangleAlert } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { View } from 'react-native'
import type { RelayJoinLink } from 'tamber-shared/own-relay/relay-join-link'
import { isLoopbackUrl } from 'tamber-shared/secure-url'
import { MobileSkeinEngine } from '@/device-link/skein/skein-engine'
import { useMobileSkeinPreferences } from '@/device-link/skein/skein-preferences'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, lineHeight, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Text } from '@/ui/text/text'

interface QuestionProps {
  link: RelayJoinLink
  /**
   * Shown only on the join button; the sign-in button has no busy state.
   */
  isBusy: boolean
  isSignedIn: boolean
  onJoin: () => void
  /** Another way on, below the first. */
  children: ReactNode
}

/** What joining changes, and what the user should know before. Nothing of them has left the phone yet. */
export function JoinQuestion({ link, isBusy, isSignedIn, onJoin, children }: QuestionProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const router = useRouter()
  // Null means there is nothing to warn of, and the whole row is left out.
  const warning = useWarning(link)
  return (
    <View style={styles.question}>
      <Text style={styles.words}>{t('relay.join.question')}</Text>
      {warning ? (
        <View style={styles.warning} testID="relayJoin.warning">
          <View aria-hidden style={styles.sign}>
            <TriangleAlert size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.statusAwaiting} />
          </View>
          <Text style={styles.warningWords}>{t(warning)}</Text>
        </View>
      ) : null}
      <View style={styles.actions}>
        {isSignedIn ? (
          <MainWindowActionButton
            action={{
              label: t('relay.join.join'),
              tone: 'primary',
              busy: isBusy,
              onPress: onJoin,
              testID: 'relayJoin.join',
            }}
          />
        ) : (
          <MainWindowActionButton
            action={{ label: t('relay.join.signIn'), tone: 'primary', onPress: () => router.replace('/login') }}
          />
        )}
        {children}
      </View>
    </View>
  )
}

/** What others could read after joining, as the key of a text. */
function useWarning({ baseUrl, code, skeinCode }: RelayJoinLink): string | null {
  const { enabled, onlyEncrypted } = useMobileSkeinPreferences()
  // It takes both a network code in the link and an engine that runs on this phone; either one
  // alone counts as no network.
  const hasNetwork = Boolean(skeinCode) && MobileSkeinEngine.available()
  // With a network there is nothing to warn of if it is switched on, or if the link carries no
  // other code, even while the preference is off.
  if (hasNetwork && (enabled || !code)) return null
  // Only links without a usable network get here with the preference on, so this says that the
  // relay can't meet the wish for encryption only. It comes before the address check, so https
  // doesn't silence it.
  if (enabled && onlyEncrypted) return 'relay.join.onlyEncrypted'
  if (baseUrl.startsWith('https://') || isLoopbackUrl(baseUrl)) return null
  // Left are plain addresses beyond this device. With a network code, a second code and the
  // preference off, the text is readAlongUntilOn; with no network code it is readAlong.
  return hasNetwork ? 'relay.join.readAlongUntilOn' : 'relay.join.readAlong'
}

const createStyles = (colors: Palette) =>
  ({
    question: { gap: spacing.lg },
    actions: { gap: spacing.sm },
    words: { ...textStyles.bodySmall, color: colors.textPrimary },
    warning: { flexDirection: 'row', gap: spacing.sm },
    sign: { height: lineHeight.bodySmall, justifyContent: 'center' },
    warningWords: { ...textStyles.bodySmall, flex: 1, color: colors.warningFg },
  }) as const
