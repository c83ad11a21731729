/*
 * Starts a sign-in from one field that takes either a phone number or an e-mail address, with the
 * other ways in listed below it. A complete phone number leads straight to a code request, while
 * an e-mail address goes to discovery first. Both are handed to consent.run as a callback, after
 * the local check has passed. The local mark for a bad entry and the error from the parent share
 * one text slot, and the local one wins.
 */
import { Mail, Phone } from 'lucide-react-native'
import { useState } from 'react'
import type { AuthProviders } from 'tamber-shared/auth'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { BUILD_AUTH_REGION } from '../../build-config'
import { loginText } from '../../login-texts'
import { isValidEmail } from '../flow/organization-discovery'
import { groupCnPhoneInput } from '../group-phone-input'
import { type IdentifierMethod, resolveIdentifierMethod } from '../identifier-method'
import { CN_PHONE_PREFIX, isCompleteCnPhone, sanitizeCnPhoneInput, toCnE164 } from '../login-input-rules'
import type { LoginStepProps } from '../login-step-props'
import { LoginMethodList, LoginMethodRow, LoginPrimaryButton, LoginSocialButton } from '../widgets/login-buttons'
import { LoginConsentRow } from '../widgets/login-consent'
import { LoginSkinInput, LoginSkinPhoneInput } from '../widgets/login-field'
import { LoginErrorText, LoginTitleBlock } from '../widgets/login-title-block'
import { SocialSignIn } from './social-sign-in'

interface IdentifierStepProps extends LoginStepProps {
  providers: AuthProviders
  /**
   * Changes nothing but the title here; the checks and the ways in stay the same.
   */
  additionalAccount: boolean
  onUsePassword: () => void
  onUseOrganization: () => void
}

/** The first screen: a phone number or an e-mail address, and the other ways in. */
export function IdentifierStep(props: IdentifierStepProps) {
  const { providers, dispatch, consent, isBusy, clearError } = props
  const offers = (type: string) => providers.methods.some((method) => method.type === type)
  const offered = { phone: offers('phone_code'), email: offers('email_code') }
  // Resolved once, when the step mounts. Providers that change later do not swap the field while
  // somebody is typing.
  const [method, setMethod] = useState<IdentifierMethod>(() => resolveIdentifierMethod(BUILD_AUTH_REGION, offered))
  const [text, setText] = useState('')
  const [invalid, setInvalid] = useState(false)
  const { colors } = useTheme()
  const other = method === 'phone' ? 'email' : 'phone'
  const OtherIcon = other === 'email' ? Mail : Phone
  // The text is emptied because a phone number is no use as an e-mail address, and the old mark
  // and error spoke of the old entry. The busy check has to stand here: LoginSocialButton reports
  // busy but does not block the press.
  const changeMethod = () => {
    if (isBusy) return
    clearError()
    setInvalid(false)
    setText('')
    setMethod(other)
  }

  // The parent's error is cleared too. Otherwise it would come back as soon as the next keystroke
  // resets the local mark.
  const refuse = () => {
    clearError()
    setInvalid(true)
  }
  const submit = () => {
    if (method === 'email') {
      const email = text.trim()
      // An empty or blank e-mail address is passed over without a message; only one that has text
      // can be refused.
      if (!email) return
      if (!isValidEmail(email)) return refuse()
      setInvalid(false)
      return consent.run(() => dispatch({ type: 'discover', email }))
    }
    // The check comes before consent.run, so an incomplete number is refused without consent being
    // involved. The grouped text is sanitized both for this check and for the conversion to E.164.
    if (!isCompleteCnPhone(sanitizeCnPhoneInput(text))) return refuse()
    setInvalid(false)
    consent.run(() =>
      dispatch({ type: 'request-code', kind: 'phone', identifier: toCnE164(sanitizeCnPhoneInput(text)) }),
    )
  }
  // Typing takes the mark away at once, before the entry is checked again. For a phone number the
  // grouping needs the previous text as well as the new one, so both are passed on.
  const change = (value: string) => {
    setInvalid(false)
    setText(method === 'phone' ? groupCnPhoneInput(text, value) : value)
  }
  // Spread into whichever of the two inputs is drawn, so they cannot drift apart. Without "as
  // const" the return key would widen to string and no longer fit a prop that takes fixed values.
  const field = {
    value: text,
    onChangeText: change,
    onSubmitEditing: submit,
    editable: !isBusy,
    error: invalid,
    returnKeyType: 'done' as const,
  }
  const error = invalid ? loginText(method === 'email' ? 'emailInvalid' : 'phoneInvalid') : props.error
  return (
    <>
      <LoginTitleBlock
        title={loginText(props.additionalAccount ? 'addAccountTitle' : 'signInTitle')}
        subtitle={loginText('signInSubtitle')}
        titleTestID="login.title"
      />
      {method === 'phone' ? (
        <LoginSkinPhoneInput
          {...field}
          prefix={CN_PHONE_PREFIX}
          placeholder={loginText('phonePlaceholder')}
          testID="login.phoneInput"
        />
      ) : (
        <LoginSkinInput
          {...field}
          placeholder={loginText('emailPlaceholder')}
          keyboardType="email-address"
          autoComplete="email"
          autoCapitalize="none"
          autoCorrect={false}
          testID="login.emailInput"
        />
      )}
      {error ? <LoginErrorText testID="login.error">{error}</LoginErrorText> : null}
      <LoginPrimaryButton
        label={loginText(method === 'phone' ? 'sendCode' : 'continueAction')}
        onPress={submit}
        busy={isBusy}
        testID="login.submitButton"
      />
      <LoginConsentRow checked={consent.checked} onToggle={consent.toggle} />
      <SocialSignIn {...props} methods={providers.methods}>
        {offered[other] ? (
          <LoginSocialButton
            label={loginText(other === 'email' ? 'useEmail' : 'usePhone')}
            busy={isBusy}
            onPress={changeMethod}
            testID="login.switchIdentifier"
          >
            <OtherIcon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.login.controlText} />
          </LoginSocialButton>
        ) : null}
      </SocialSignIn>
      <LoginMethodList topLine>
        {offers('password') ? (
          <LoginMethodRow
            icon="person"
            title={loginText('usePassword')}
            disabled={isBusy}
            onPress={props.onUsePassword}
            testID="login.usePassword"
          />
        ) : null}
        <LoginMethodRow
          title={loginText('useOrganization')}
          disabled={isBusy}
          onPress={props.onUseOrganization}
          testID="login.useOrganization"
        />
      </LoginMethodList>
    </>
  )
}
