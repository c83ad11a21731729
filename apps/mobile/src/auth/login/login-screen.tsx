import { X } from 'lucide-react-native'
import { useCallback, useEffect, useRef, useState } from 'react'
import { ScrollView, StyleSheet, View } from 'react-native'
import Animated, { Easing, useAnimatedStyle, useSharedValue, withDelay, withTiming } from 'react-native-reanimated'
import { CAPTCHA_CHALLENGE_PAGE_PATH } from 'tamber-shared/auth'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/header-glass-button'
import { useAdaptiveWindow } from '@/ui/window/adaptive-window'
import { useAuth } from '../auth-context'
import { BUILD_AUTH_REGION } from '../build-config'
import type { LoginAction } from '../login-flow'
import { authErrorText, loginText } from '../login-texts'
import { getMobileEndpointForRealm } from '../session-realm'
import { AccountDeletionStatusPanel } from './account-deletion-panel'
import { useAccountDeletionStatus } from './account-deletion-status'
import { useConsentGate } from './consent-gate'
import { useLoginKeyboardRect } from './keyboard-rect'
import { LoginCaptchaWebView } from './login-captcha-view'
import { LOGIN_HANDOFF_EASING, LOGIN_HANDOFF_TIMING, loginHandoffPanelDelayMs } from './login-handoff'
import { useLoginHandoffOptional } from './login-handoff-provider'
import { MobileLoginHandoffStage } from './login-handoff-stage'
import { LoginSteps } from './login-steps'
import { resolveLoginGroupPlacement, resolveLoginWindowSurface } from './login-surface'
import { LoginConsentDialog } from './widgets/login-consent'

interface LoginScreenProps {
  /** The user is signed in already and adds one more account. */
  additionalAccount?: boolean
  onClose?: () => void
}

/** These say that something newer took over, or are answered by a question of their own. */
const SILENT_ERRORS = new Set(['AUTH_FLOW_SUPERSEDED', 'CAPTCHA_REQUIRED', 'USER_CANCELLED'])

export function LoginScreen({ additionalAccount = false, onClose }: LoginScreenProps) {
  const auth = useAuth()
  const { loginState, dispatchLoginAction, authError, isBusy, clearAuthError } = auth
  const styles = useThemedStyles(createStyles)
  const { colors } = useTheme()
  const consent = useConsentGate(additionalAccount)
  const deletion = useAccountDeletionStatus(
    auth.initialized && !auth.isAuthenticated && auth.accountDeletionReceipt !== null && !additionalAccount,
  )
  const lastAction = useRef<LoginAction | null>(null)
  const dispatch = useCallback(
    (action: LoginAction) => {
      lastAction.current = action
      void dispatchLoginAction(action)
    },
    [dispatchLoginAction],
  )
  const answerCaptcha = useCallback(
    (captchaToken: string | null) => {
      const refused = lastAction.current
      clearAuthError()
      if (captchaToken && refused?.type === 'request-code') dispatch({ ...refused, captchaToken })
    },
    [clearAuthError, dispatch],
  )

  const window = useAdaptiveWindow()
  const keyboard = useLoginKeyboardRect()
  const [panelHeight, setPanelHeight] = useState(0)
  const surface = resolveLoginWindowSurface(window)
  const groupScale = surface.scale * surface.loginGroupScale
  const resting = resolveLoginGroupPlacement(window, surface, panelHeight / groupScale, 0)
  const placement = resolveLoginGroupPlacement(window, surface, panelHeight / groupScale, keyboard.rect?.height ?? 0)
  const entrance = usePanelEntrance(surface.mode)

  return (
    <MobileLoginHandoffStage keyboardShiftPx={Math.max(0, resting.y - placement.y)} testID="login.screen">
      <Animated.View
        style={[
          styles.group,
          { left: placement.x, top: placement.y, width: placement.width, maxHeight: Math.max(placement.height, 200) },
          entrance,
        ]}
      >
        <ScrollView
          keyboardShouldPersistTaps="handled"
          showsVerticalScrollIndicator={false}
          onContentSizeChange={(_width, height) => setPanelHeight(height + 2)}
          contentContainerStyle={styles.content}
        >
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
      {deletion ? (
        <View
          style={[styles.deletion, { top: window.insets.top + spacing.lg, left: placement.x, width: placement.width }]}
        >
          <AccountDeletionStatusPanel status={deletion} onDismiss={() => void auth.clearAccountDeletionReceipt()} />
        </View>
      ) : null}
      {onClose ? (
        <View style={[styles.close, { top: window.insets.top + spacing.sm }]}>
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
    </MobileLoginHandoffStage>
  )
}

/** The panel rises into place once the brand has left the splash. */
function usePanelEntrance(mode: Parameters<typeof loginHandoffPanelDelayMs>[0]) {
  const handoff = useLoginHandoffOptional()
  const phase = handoff?.state.phase ?? 'done'
  const dispatch = handoff?.dispatch
  useEffect(() => dispatch?.({ type: 'panel-mounted' }), [dispatch])
  const shown = useSharedValue(phase === 'done' ? 1 : 0)
  useEffect(() => {
    if (phase === 'done') shown.value = 1
    else if (phase === 'handoff') {
      const easing = Easing.bezier(...LOGIN_HANDOFF_EASING.panelIn)
      shown.value = withDelay(
        loginHandoffPanelDelayMs(mode),
        withTiming(1, { duration: LOGIN_HANDOFF_TIMING.panelInMs, easing }),
      )
    }
  }, [phase, mode, shown])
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
    content: { gap: spacing.md, paddingHorizontal: spacing.xl, paddingTop: spacing.xl, paddingBottom: spacing.md },
    deletion: { position: 'absolute' },
    close: { position: 'absolute', right: spacing.md },
  }) as const
