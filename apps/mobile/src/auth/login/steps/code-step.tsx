/*
 * Asks for a one-time code and hands it on once it has its full length, whether typed, filled in
 * by the system or confirmed with the button. The digits and the resend deadline are local state,
 * while the busy flag and the error come from the flow. Each of these ways goes through one check,
 * so an incomplete code or a second attempt during a running one is dropped there.
 */
import { useState } from 'react'
import { loginText } from '../../login-texts'
import { CODE_LENGTH, digitsOfCode } from '../login-input-rules'
import type { LoginStepProps } from '../login-step-props'
import { RESEND_AFTER_MS } from '../resend-countdown'
import { LoginBackButton, LoginPrimaryButton, LoginResendCountdown } from '../widgets/login-buttons'
import { LoginSkinInput } from '../widgets/login-field'
import { LoginErrorText, LoginTitleBlock } from '../widgets/login-title-block'

interface CodeInputProps {
  value: string
  onChange: (code: string) => void
  onSubmit: () => void
  disabled: boolean
  error: boolean
}

export function CodeInput({ value, onChange, onSubmit, disabled, error }: CodeInputProps) {
  // The input is reduced to code digits before it reaches the parent, so a pasted text with other
  // characters around the code still works.
  return (
    <LoginSkinInput
      autoFocus
      center
      value={value}
      onChangeText={(text) => onChange(digitsOfCode(text))}
      onSubmitEditing={onSubmit}
      keyboardType="number-pad"
      autoComplete="one-time-code"
      textContentType="oneTimeCode"
      placeholder={loginText('codePlaceholder')}
      returnKeyType="done"
      editable={!disabled}
      error={error}
      testID="login.codeInput"
    />
  )
}

interface CodeStepProps extends LoginStepProps {
  title: string
  /** With "{target}" where the address belongs. */
  copy: string
  /**
   * Put into the copy through a function, so that a "$" in it is not read as a replacement
   * pattern.
   */
  target: string
  onVerify: (code: string) => void
  onResend: () => void
}

/** Asks for the code that was sent. A complete code is tried at once. */
export function CodeStep({
  title,
  copy,
  target,
  onVerify,
  onResend,
  dispatch,
  isBusy,
  error,
  clearError,
}: CodeStepProps) {
  const [code, setCode] = useState('')
  // The wait starts when the step mounts, on the assumption that a code has just been sent.
  const [resendAt, setResendAt] = useState(() => Date.now() + RESEND_AFTER_MS)
  const verify = (digits: string) => {
    if (!isBusy && digits.length === CODE_LENGTH) onVerify(digits)
  }
  return (
    <>
      <LoginBackButton label={loginText('back')} onPress={() => dispatch({ type: 'back' })} testID="login.backButton" />
      <LoginTitleBlock title={title} subtitle={copy.replace('{target}', () => target)} titleTestID="login.title" />
      <CodeInput
        value={code}
        onChange={(typed) => {
          // Input that leaves the digits unchanged must not clear the error or send the same code
          // again.
          if (typed === code) return
          // One press takes a refused code away.
          const digits = error && typed.length < code.length ? '' : typed
          // After "123456" was refused, one backspace gives five digits and empties the field,
          // while a pasted code of equal length is kept. The new digits go to verify directly,
          // because the code variable holds the old value until the next render.
          setCode(digits)
          if (error) clearError()
          verify(digits)
        }}
        onSubmit={() => verify(code)}
        disabled={isBusy}
        error={error !== null}
      />
      {error ? <LoginErrorText testID="login.error">{error}</LoginErrorText> : null}
      <LoginPrimaryButton
        label={loginText('continueAction')}
        onPress={() => verify(code)}
        disabled={code.length < CODE_LENGTH}
        busy={isBusy}
        testID="login.submitButton"
      />
      <LoginResendCountdown
        deadline={resendAt}
        countdownTemplate={loginText('resendCountdown')}
        resendLabel={loginText('resendCode')}
        disabled={isBusy}
        onResend={() => {
          // Digits of the earlier code are dropped, and the wait starts anew without waiting for
          // the outcome of the resend.
          setCode('')
          setResendAt(Date.now() + RESEND_AFTER_MS)
          onResend()
        }}
        testID="login.resendButton"
      />
    </>
  )
}
