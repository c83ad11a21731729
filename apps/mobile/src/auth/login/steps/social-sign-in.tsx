/*
 * Draws a row of buttons for the social sign-in methods that can be used here. A provider appears
 * if it has both a mode and a known name, and its mode then picks the browser route or the native
 * one. Children come first in the same row.
 */
import type { ReactNode } from 'react'
import type { LoginMethod } from 'tamber-shared/auth'
import { BUILD_AUTH_REGION } from '../../build-config'
import { type LoginTextKey, loginText } from '../../login-texts'
import { useMobileSocialProviderModes } from '../flow/social-login-modes'
import type { LoginStepProps } from '../login-step-props'
import { LoginSocialButton, LoginSocialRow } from '../widgets/login-buttons'
import { SocialMark } from '../widgets/social-mark'

/**
 * A provider that is missing here gets no button, even if a mode exists for it.
 */
const NAMES: Record<string, LoginTextKey> = { apple: 'apple', google: 'google', wechat: 'wechat' }

/** The accounts of others with which one can sign in on this phone. */
export function SocialSignIn(props: LoginStepProps & { methods: LoginMethod[]; children?: ReactNode }) {
  const { methods, dispatch, consent, isBusy, children } = props
  const providers = methods.flatMap((method) => (method.type === 'social' ? [method.provider] : []))
  const modes = useMobileSocialProviderModes(providers, BUILD_AUTH_REGION)
  const shown = providers.flatMap((provider) => {
    const name = NAMES[provider]
    return modes[provider] && name ? [{ provider, label: loginText(name) }] : []
  })
  // Stands below the hook call, which must run on every render. Children alone are enough to keep
  // the row.
  if (shown.length === 0 && !children) return null
  const signIn = (provider: string, label: string) => {
    // LoginSocialButton stays pressable while busy, so a second press is stopped here.
    if (isBusy) return
    consent.run(() =>
      dispatch(
        modes[provider] === 'browser'
          ? { type: 'start-social-browser', provider, label }
          : { type: 'native-social', provider },
      ),
    )
  }
  // The label is inserted by a replacer function, so a dollar sign in it could not act as a
  // replacement pattern.
  return (
    <LoginSocialRow>
      {children}
      {shown.map(({ provider, label }) => (
        <LoginSocialButton
          key={provider}
          label={loginText('socialSignIn').replace('{provider}', () => label)}
          variant={provider === 'apple' ? 'apple' : 'default'}
          busy={isBusy}
          onPress={() => signIn(provider, label)}
          testID={`login.social.${provider}`}
        >
          <SocialMark provider={provider} />
        </LoginSocialButton>
      ))}
    </LoginSocialRow>
  )
}
