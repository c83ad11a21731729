/*
 * Shows a received provider share link as a page with one button that copies it to the clipboard.
 * The link comes from the pending intent in provider-share-link: a change of its sequence number
 * renders the screen again, and an effect then takes the intent and keeps its link in local state.
 * A received link that was of no use arrives as null, which leaves the explanatory text standing
 * without a button. The copy action reports back through the same hook, so the outcome message
 * appears under the button.
 */
import { useRouter } from 'expo-router'
import { Laptop } from 'lucide-react-native'
import { useEffect, useState, useSyncExternalStore } from 'react'
import { ScrollView, StyleSheet, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import { useIsShown } from '@/lib/use-is-shown'
import { clipboard } from '@/platform/device/clipboard'
import { verticalScrollStyle } from '@/platform/touch/vertical-scroll'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { goBackGuarded } from '@/ui/navigation/go-back-guarded'
import { SimpleStackHeader } from '@/ui/navigation/simple-stack-header'
import { Text } from '@/ui/text/text'
import { centredColumn } from '@/ui/window/centred-column'
import {
  getProviderShareLinkIntentSequence,
  subscribeProviderShareLinkIntent,
  takeProviderShareLinkIntent,
} from './provider-share-link'

/** Providers are lent from computer to computer: the phone only hands the link on. */
export function ProviderShareLinkScreen() {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const router = useRouter()
  const { top, bottom } = useSafeAreaInsets()
  const { link, copied, copy } = useReceivedLink()
  return (
    <View style={[styles.screen, { paddingTop: top }]} testID="providerShare.screen">
      <SimpleStackHeader
        title={t('providerShare.link.title')}
        onBack={() => goBackGuarded(router)}
        backTestID="providerShare.back"
      />
      <ScrollView
        style={[verticalScrollStyle, styles.scroll]}
        contentContainerStyle={[styles.content, { paddingBottom: bottom + spacing.xl }]}
      >
        <View style={styles.badge}>
          <Laptop size={iconSize.xl} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
        </View>
        <Text accessibilityRole="header" style={styles.heading}>
          {t('providerShare.link.heading')}
        </Text>
        <Text style={styles.body}>{t('providerShare.link.body')}</Text>
        <Text style={styles.note}>{t('providerShare.link.note')}</Text>
        {link ? (
          <MainWindowActionButton
            action={{
              label: t('providerShare.link.copy'),
              tone: 'primary',
              onPress: copy,
              testID: 'providerShare.copyLink',
            }}
          />
        ) : null}
        {link && copied ? (
          <Text accessibilityLiveRegion="polite" style={styles.note}>
            {t(`providerShare.link.${copied}`)}
          </Text>
        ) : null}
      </ScrollView>
    </View>
  )
}

/**
 * Joins the module-level intent to this screen's state. The effect runs on mount as well as on
 * each new number, so a link received before the screen was mounted is picked up too.
 */
function useReceivedLink() {
  // The number serves as the snapshot because it compares by value and differs for each received
  // link, even when the same text comes twice in a row.
  const sequence = useSyncExternalStore(subscribeProviderShareLinkIntent, getProviderShareLinkIntentSequence)
  const [link, setLink] = useState<string | null>(null)
  const [copied, setCopied] = useState<'copied' | 'copyFailed' | null>(null)
  const isShown = useIsShown()
  // biome-ignore lint/correctness/useExhaustiveDependencies: each number is another link
  useEffect(() => {
    // Taking belongs in an effect, not in rendering, because it changes the shared pending intent
    // and React may render more than once.
    const intent = takeProviderShareLinkIntent()
    // With nothing waiting, the link already on display stays; this differs from an intent whose
    // link is null, which replaces it and hides the button.
    if (!intent) return
    setLink(intent.link)
    // Removes the message that was shown for the link before.
    setCopied(null)
  }, [sequence])
  const copy = () => {
    if (!link) return
    // Builds the callback for one outcome. Copying is asynchronous, so whether the screen is still
    // shown is asked when the promise settles, not when the button is pressed.
    const tell = (outcome: 'copied' | 'copyFailed') => () => {
      if (isShown()) setCopied(outcome)
    }
    // Both handlers go to one then call, so a rejected copy ends as a message on the screen and
    // not as an unhandled rejection.
    clipboard.setText(link).then(tell('copied'), tell('copyFailed'))
  }
  return { link, copied, copy }
}

const BADGE = 48

const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    scroll: { flex: 1 },
    content: { ...centredColumn, alignItems: 'flex-start', gap: spacing.lg, padding: spacing.lg },
    badge: {
      width: BADGE,
      height: BADGE,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    heading: { ...textStyles.title, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    body: { ...textStyles.body, color: colors.textPrimary },
    note: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
