/*
 * Shows a challenge page in a modal and hands its token, or null when the user leaves, to
 * onResult. The view starts as loading and becomes loaded, or fails through a load error, the time
 * limit or the page's own report. Failing takes the page off the screen, and a retry mounts a
 * fresh one. The modal does not close itself, so the component that renders it has to remove it
 * once onResult is called.
 */
import { useEffect, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { EmbeddedPage } from '@/platform/views/embedded-page'
import { Modal } from '@/platform/views/modal'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { loginText } from '../login-texts'
import { isAllowedLoginCaptchaNavigation, parseCaptchaWebViewMessage, withLoginCaptchaTheme } from './login-captcha'

/**
 * Covers solving as well as loading, because a loaded page does not stop the timer.
 */
const TIME_LIMIT_MS = 120_000

interface CaptchaProps {
  /** The challenge page of the auth service. */
  url: string
  /** The token, or null when the user leaves. */
  onResult: (token: string | null) => void
}

/** The quick check that the service may ask for before it sends a code. */
export function LoginCaptchaWebView({ url, onResult }: CaptchaProps) {
  const { mode, colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // Part of the page's key and of the timer's dependencies, so raising it loads the page anew and
  // restarts the time even though the address is the same.
  const [attempt, setAttempt] = useState(0)
  // The load event moves only "loading" to "loaded"; one that arrives after a failure does not
  // undo it.
  const [state, setState] = useState<'loading' | 'loaded' | 'failed'>('loading')
  // The theme is part of the address, so switching it while the challenge is open also changes the
  // key: the page starts over with the full time.
  const pageUrl = withLoginCaptchaTheme(url, mode)
  const failed = state === 'failed'

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt and each page has the full time
  useEffect(() => {
    // Nothing runs while the failure is shown. A retry leaves that state, which starts a new
    // timer.
    if (failed) return
    const timer = setTimeout(() => setState('failed'), TIME_LIMIT_MS)
    return () => clearTimeout(timer)
  }, [failed, attempt, pageUrl])

  const receive = (text: string) => {
    // Anything that is not an outcome parses to null and is ignored, so other messages of the page
    // neither close the challenge nor fail it.
    const message = parseCaptchaWebViewMessage(text)
    if (message?.ok) onResult(message.token)
    else if (message) setState('failed')
  }
  const retry = () => {
    // Leaving the failed state brings the page back, and the new attempt number goes into its key
    // in the same render.
    setState('loading')
    setAttempt((count) => count + 1)
  }
  // Serves both the cancel link and the modal's close request, which on Android is the back
  // button, so leaving either way gives null.
  const cancel = () => onResult(null)
  return (
    <Modal transparent statusBarTranslucent navigationBarTranslucent animationType="fade" onRequestClose={cancel}>
      <View style={styles.overlay} testID="login.captcha">
        <View style={styles.panel}>
          <Text accessibilityRole="header" style={styles.title}>
            {loginText('captchaTitle')}
          </Text>
          <View style={styles.content}>
            {failed ? (
              <>
                <Text style={styles.failure}>{loginText('captchaFailed')}</Text>
                <PanelLink label={loginText('captchaRetry')} onPress={retry} testID="login.captcha.retry" />
              </>
            ) : (
              <EmbeddedPage
                key={`${attempt}:${pageUrl}`}
                source={{ url: pageUrl }}
                title={loginText('captchaTitle')}
                colorScheme={mode}
                allowNavigation={(request) => isAllowedLoginCaptchaNavigation(request, pageUrl)}
                onLoad={() => setState((current) => (current === 'loading' ? 'loaded' : current))}
                onError={() => setState('failed')}
                onMessage={receive}
                style={styles.page}
              />
            )}
            {state === 'loading' ? (
              <View pointerEvents="none" style={[StyleSheet.absoluteFill, styles.spinner]}>
                <Spinner color={colors.login.secondaryText} />
              </View>
            ) : null}
          </View>
          <PanelLink label={loginText('captchaCancel')} onPress={cancel} testID="login.captcha.cancel" />
        </View>
      </View>
    </Modal>
  )
}

/**
 * Used for retry and cancel. Its style keeps both sides at 44 or more, so a short label is still
 * easy to hit.
 */
function PanelLink({ label, onPress, testID }: { label: string; onPress: () => void; testID: string }) {
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable onPress={onPress} style={styles.link} testID={testID}>
      <Text style={styles.linkLabel}>{label}</Text>
    </Touchable>
  )
}

/**
 * The content area and the page share the height 220, so the panel keeps its size when the failure
 * text takes the page's place. The spinner lies over the page without taking its touches.
 */
const createStyles = ({ login }: Palette) =>
  ({
    overlay: {
      flex: 1,
      alignItems: 'center',
      justifyContent: 'center',
      padding: spacing.lg,
      backgroundColor: login.consentOverlay,
    },
    panel: {
      width: '100%',
      maxWidth: 340,
      gap: spacing.sm,
      paddingTop: spacing.lg,
      paddingHorizontal: spacing.lg,
      paddingBottom: spacing.md,
      borderRadius: radius.container,
      borderWidth: 1,
      borderColor: login.panelBorder,
      backgroundColor: login.panelBg,
    },
    title: { ...textStyles.body, fontWeight: fontWeight.semibold, color: login.titleText },
    content: { height: 220, alignItems: 'center', justifyContent: 'center' },
    page: { width: '100%', height: 220 },
    spinner: { alignItems: 'center', justifyContent: 'center' },
    failure: { ...textStyles.bodySmall, textAlign: 'center', color: login.loginError },
    link: { minWidth: 44, minHeight: 44, alignSelf: 'center', alignItems: 'center', justifyContent: 'center' },
    linkLabel: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: login.linkText },
  }) as const
