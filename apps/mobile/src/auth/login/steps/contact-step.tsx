/*
 * Asks for the phone number or e-mail address that is to be bound to the account, checks it on the
 * device and dispatches a request for a code. The typed text stays in local state until it is
 * submitted, and the check runs on submit, not while typing. Both kinds share one submit path and
 * one set of field props; they differ in formatting, keyboard and the check applied.
 */
import { useState } from 'react'
import { loginText } from '../../login-texts'
import { isValidEmail } from '../flow/organization-discovery'
import { groupCnPhoneInput } from '../group-phone-input'
import { CN_PHONE_PREFIX, isCompleteCnPhone, sanitizeCnPhoneInput, toCnE164 } from '../login-input-rules'
import type { LoginStepProps } from '../login-step-props'
import { LoginBackButton, LoginPrimaryButton } from '../widgets/login-buttons'
import { LoginSkinInput, LoginSkinPhoneInput } from '../widgets/login-field'
import { LoginErrorText, LoginTitleBlock } from '../widgets/login-title-block'

/** A social account that the service knows no address of yet gets one. */
export function ContactStep({ kind, dispatch, isBusy, error }: LoginStepProps & { kind: 'phone' | 'email' }) {
  const [text, setText] = useState('')
  const [invalid, setInvalid] = useState(false)
  const isPhone = kind === 'phone'
  const submit = () => {
    // The phone field holds the text as groupCnPhoneInput shaped it, so it is sanitized here and
    // again for toCnE164 below.
    const isComplete = isPhone ? isCompleteCnPhone(sanitizeCnPhoneInput(text)) : isValidEmail(text)
    // Set on either outcome: a submit that passes also removes the mark that an earlier one left.
    setInvalid(!isComplete)
    if (isComplete)
      dispatch({ type: 'request-binding-code', contact: isPhone ? toCnE164(sanitizeCnPhoneInput(text)) : text.trim() })
  }
  const field = { value: text, onSubmitEditing: submit, editable: !isBusy, error: invalid, autoFocus: true }
  // The local refusal hides the error handed in by the parent, which shows again once the entry
  // passes.
  const message = invalid ? loginText(isPhone ? 'phoneInvalid' : 'emailInvalid') : error
  return (
    <>
      <LoginBackButton label={loginText('back')} onPress={() => dispatch({ type: 'back' })} testID="login.backButton" />
      <LoginTitleBlock
        title={loginText('bindingTitle')}
        subtitle={loginText(isPhone ? 'bindingPhoneCopy' : 'bindingEmailCopy')}
        titleTestID="login.title"
      />
      {isPhone ? (
        <LoginSkinPhoneInput
          {...field}
          prefix={CN_PHONE_PREFIX}
          onChangeText={(value) => setText(groupCnPhoneInput(text, value))}
          placeholder={loginText('phonePlaceholder')}
          testID="login.contactInput"
        />
      ) : (
        <LoginSkinInput
          {...field}
          onChangeText={setText}
          placeholder={loginText('emailPlaceholder')}
          keyboardType="email-address"
          autoCapitalize="none"
          testID="login.contactInput"
        />
      )}
      {message ? <LoginErrorText testID="login.error">{message}</LoginErrorText> : null}
      <LoginPrimaryButton label={loginText('sendCode')} onPress={submit} busy={isBusy} testID="login.submitButton" />
    </>
  )
}
