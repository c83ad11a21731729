/*
 * Draws the sign-in panel over the brand stage and connects it to the auth context. The panel
 * frame is worked out above the stage, because the brand's place depends on it, and the measured
 * content height flows back into that frame. Actions from the steps go through one dispatcher that
 * remembers the last of them, so that a request refused for a captcha can be repeated with its
 * token. The panel also reports its mounting to the startup handoff and times its entrance by the
 * handoff's phase.
 */
import { X } from 'lucide-react-native'
import { useCallback, useEffect, useRef } from 'react'
import { ScrollView, StyleSheet, View } from 'react-native'
import Animated, { Easing, useAnimatedStyle, useSharedValue, withDelay, withTiming } from 'react-native-reanimated'
import { CAPTCHA_CHALLENGE_PAGE_PATH } from 'tamber-shared/auth'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { useAdaptiveWindow } from '@/ui/window/adaptive-window'
import { useAuth } from '../auth-context'
import { BUILD_AUTH_REGION } from '../build-config'
import { authErrorText, loginText } from '../login-texts'
import { getMobileEndpointForRealm } from '../session-realm'
import { AccountDeletionStatusPanel } from './account-deletion-panel'
import { useAccountDeletionStatus } from './account-deletion-status'
import { useConsentGate } from './consent-gate'
// Comes with the screen: a browser opens the window of a service only right after a press.
import './flow/login-actions'
import type { LoginAction } from './flow/login-flow'
import { LoginCaptchaWebView } from './login-captcha-view'
import { LOGIN_HANDOFF_EASING, LOGIN_HANDOFF_TIMING, loginHandoffPanelDelayMs } from './login-handoff'
import { useLoginHandoffOptional } from './login-handoff-provider'
import { MobileLoginHandoffStage } from './login-handoff-stage'
import { useLoginPanelFrame } from './login-panel-frame'
import { LoginSteps } from './login-steps'
import { LoginConsentDialog } from './widgets/login-consent'

interface LoginScreenProps {
  /** The user is signed in already and adds one more account. */
  additionalAccount?: boolean
  /**
   * The close button is drawn only when this is given.
   */
  onClose?: () => void
}

/** These say that something newer took over, or are answered by a question of their own. */
const SILENT_ERRORS = new Set(['AUTH_FLOW_SUPERSEDED', 'CAPTCHA_REQUIRED', 'USER_CANCELLED'])

export function LoginScreen(props: LoginScreenProps) {
  // Shared by both sides: the stage places or hides the brand by top and shift, while the panel
  // takes its style and reports its height through setContentHeight.
  const frame = useLoginPanelFrame()
  return (
    <MobileLoginHandoffStage keyboardShiftPx={frame.shift} panelTop={frame.top} testID="login.screen">
      {/* Inside the stage, which may show the first run in another theme. */}
      <SignIn {...props} frame={frame} />
    </MobileLoginHandoffStage>
  )
}

/** On the smallest phones the words need the room more than the margins do. */
const NARROW = 340

type PanelFrame = ReturnType<typeof useLoginPanelFrame>

function SignIn({ additionalAccount = false, onClose, frame }: LoginScreenProps & { frame: PanelFrame }) {
  const auth = useAuth()
  const { loginState, dispatchLoginAction, authError, isBusy, clearAuthError } = auth
  const styles = useThemedStyles(createStyles)
  const { colors } = useTheme()
  const { insets } = useAdaptiveWindow()
  // Has to run in this component: the stage can render nothing at first, and the handoff must not
  // count the panel as mounted before it is.
  const entrance = usePanelEntrance(frame.mode)
  const consent = useConsentGate(additionalAccount)
  // The flag holds only once auth is initialized, for a signed-out user with a stored receipt, and
  // not while a further account is being added.
  const deletion = useAccountDeletionStatus(
    auth.initialized && !auth.isAuthenticated && auth.accountDeletionReceipt !== null && !additionalAccount,
  )
  // A ref, since remembering an action must not cause a render.
  const lastAction = useRef<LoginAction | null>(null)
  const dispatch = useCallback(
    (action: LoginAction) => {
      lastAction.current = action
      // The outcome is read from loginState and authError, not from the returned value.
      void dispatchLoginAction(action)
    },
    [dispatchLoginAction],
  )
  const answerCaptcha = useCallback(
    (captchaToken: string | null) => {
      // Read before dispatching, which overwrites the ref with the repeated action.
      const refused = lastAction.current
      // Also takes the captcha view away, as that is drawn only while the error is
      // CAPTCHA_REQUIRED.
      clearAuthError()
      // Without a token nothing is sent again. With one, a request-code action is repeated with
      // its other fields unchanged, and the spread lets the new token replace one from an earlier
      // round.
      if (captchaToken && refused?.type === 'request-code') dispatch({ ...refused, captchaToken })
    },
    [clearAuthError, dispatch],
  )
  // Beside the panel, where a low window has it at the right.
  const edge = frame.mode === 'compact-wide' ? { left: insets.left + spacing.md } : { right: insets.right + spacing.md }
  // The close button, the consent dialog and the captcha are siblings of the panel, because its
  // fade, its movement and its hidden overflow would otherwise apply to them too.
  return (
    <>
      <Animated.View style={[styles.group, frame.style, entrance]}>
        <ScrollView
          keyboardShouldPersistTaps="handled"
          showsVerticalScrollIndicator={false}
          onContentSizeChange={(_width, height) => frame.setContentHeight(height + 2)}
          contentContainerStyle={[styles.content, frame.style.width < NARROW && styles.narrowContent]}
        >
          {deletion ? (
            <AccountDeletionStatusPanel status={deletion} onDismiss={() => void auth.clearAccountDeletionReceipt()} />
          ) : null}
          <LoginSteps
            state={loginState}
            additionalAccount={additionalAccount}
            dispatch={dispatch}
            consent={consent}
            isBusy={isBusy}
            error={authError && !SILENT_ERRORS.has(authError) ? authErrorText(authError) : null}
            clearError={clearAuthError}
          />
        </ScrollView>
      </Animated.View>
      {onClose ? (
        <View style={[styles.close, { top: insets.top + spacing.sm }, edge]}>
          <HomeHeaderGlassButton accessibilityLabel={loginText('close')} onPress={onClose} testID="login.closeButton">
            <X size={iconSize.action} strokeWidth={iconStroke.regular} color={colors.login.controlText} />
          </HomeHeaderGlassButton>
        </View>
      ) : null}
      {consent.asking ? <LoginConsentDialog onAgree={consent.agree} onDisagree={consent.disagree} /> : null}
      {authError === 'CAPTCHA_REQUIRED' ? (
        <LoginCaptchaWebView
          url={getMobileEndpointForRealm(BUILD_AUTH_REGION, 'authApiBaseUrl') + CAPTCHA_CHALLENGE_PAGE_PATH}
          onResult={answerCaptcha}
        />
      ) : null}
    </>
  )
}

/** The panel rises into place once the brand has left the splash. */
function usePanelEntrance(mode: Parameters<typeof loginHandoffPanelDelayMs>[0]) {
  const handoff = useLoginHandoffOptional()
  // Without a provider there is no splash to wait for, so the panel is visible from its first
  // frame.
  const phase = handoff?.state.phase ?? 'done'
  const dispatch = handoff?.dispatch
  // A signed-out start stays on the splash until this event arrives, as readiness requires it.
  useEffect(() => dispatch?.({ type: 'panel-mounted' }), [dispatch])
  const shown = useSharedValue(phase === 'done' ? 1 : 0)
  useEffect(() => {
    // Covers starts that skip the animation and sets the final value should the phase end early.
    // During the splash neither branch runs, and the panel keeps its initial 0.
    if (phase === 'done') shown.value = 1
    else if (phase === 'handoff') {
      const easing = Easing.bezier(...LOGIN_HANDOFF_EASING.panelIn)
      // On a phone the panel waits 950 ms and moves for 420, ending at 1370, before the provider's
      // timer ends the handoff at 1610.
      shown.value = withDelay(
        loginHandoffPanelDelayMs(mode),
        withTiming(1, { duration: LOGIN_HANDOFF_TIMING.panelInMs, easing }),
      )
    }
  }, [phase, mode, shown])
  // One value drives both effects: at 0.25 the panel is a quarter opaque and still 15 pixels below
  // its place.
  return useAnimatedStyle(() => ({
    opacity: shown.value,
    transform: [{ translateY: (1 - shown.value) * LOGIN_HANDOFF_TIMING.panelInOffsetPx }],
  }))
}

const createStyles = ({ login }: Palette) =>
  ({
    group: {
      position: 'absolute',
      overflow: 'hidden',
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: login.panelBorder,
      backgroundColor: login.panelBg,
    },
    content: { gap: spacing.md, padding: spacing.xl },
    narrowContent: { paddingHorizontal: spacing.lg, paddingVertical: 20 },
    close: { position: 'absolute' },
  }) as const
