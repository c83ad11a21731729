/*
 * Chooses the panel's content from the sign-in state and turns what the user does there into
 * actions for the flow. The password and organization forms are the exception: they are opened by
 * local state laid over the current step, without the flow knowing. Steps that confirm a contact
 * share one code view and differ in the actions they send. Waiting and failure have views of their
 * own, used both before the first step arrives and later.
 */
import { useEffect, useState } from 'react'
import { View } from 'react-native'
import { useTheme } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { useBackCloses } from '@/ui/navigation/use-back-closes'
import { Text } from '@/ui/text/text'
import { authErrorText, loginText } from '../login-texts'
import type { LoginFlowState } from './flow/login-flow'
import { readableContact } from './group-phone-input'
import type { LoginStepProps } from './login-step-props'
import { SplashSpinner } from './splash-spinner'
import { AccountSelectionStep, MethodChoiceStep, RealmConfirmationStep } from './steps/choice-steps'
import { CodeStep } from './steps/code-step'
import { ContactStep } from './steps/contact-step'
import { IdentifierStep } from './steps/identifier-step'
import { OrganizationStep } from './steps/organization-step'
import { PasswordStep } from './steps/password-step'
import { LoginPrimaryButton, LoginTextAction } from './widgets/login-buttons'
import { LoginErrorText, LoginTitleBlock } from './widgets/login-title-block'

interface LoginStepsProps extends LoginStepProps {
  state: LoginFlowState
  additionalAccount: boolean
}

/** The panel's content for where the sign-in stands. */
export function LoginSteps({ state, additionalAccount, ...props }: LoginStepsProps) {
  // Read here for the steps drawn in place; the whole bundle is still spread into the step
  // components.
  const { dispatch, isBusy, error, clearError } = props
  const [opened, setForm] = useState<'password' | 'organization' | null>(null)
  const step = state?.step
  const hasForms = step === 'identifier' || step === 'method-choice'
  // Derived during render, so a form disappears at once when the flow moves on, without waiting
  // for the effect below.
  const form = hasForms ? opened : null
  useEffect(() => {
    // Forgets the form after leaving both steps; otherwise coming back to the identifier would
    // open it again. Moving between the two steps keeps it.
    if (!hasForms) setForm(null)
  }, [hasForms])
  const open = (next: typeof form) => {
    // An error belongs to the view where it arose and must not follow the user into or out of a
    // form.
    clearError()
    setForm(next)
  }

  if (form === 'password') {
    // Only method-choice already knows an email to fill in; from the identifier step the name
    // starts empty.
    const knownName = state?.step === 'method-choice' ? state.email : ''
    return <PasswordStep {...props} knownName={knownName} onBack={() => open(null)} />
  }
  // The organization form belongs to the identifier step alone. Should it still be open at
  // method-choice, the switch below draws the methods.
  if (form === 'organization' && step === 'identifier') return <OrganizationStep {...props} onBack={() => open(null)} />
  switch (state?.step) {
    // Also reached when there is no state at all, because of the optional chaining above.
    case undefined:
      return <FirstStepMissing {...props} />
    case 'identifier':
      return (
        <IdentifierStep
          {...props}
          additionalAccount={additionalAccount}
          providers={state.providers}
          onUsePassword={() => open('password')}
          onUseOrganization={() => open('organization')}
        />
      )
    case 'realm-confirmation':
      return <RealmConfirmationStep {...props} state={state} />
    case 'method-choice':
      return (
        <MethodChoiceStep
          {...props}
          email={state.email}
          methods={state.methods}
          onUsePassword={() => open('password')}
        />
      )
    case 'verification-code': {
      // Kept from the state so that a resend repeats the request with the same kind and
      // identifier.
      const { kind, identifier } = state
      return (
        <CodeStep
          {...props}
          title={loginText('codeTitle')}
          copy={loginText('codeSentTo')}
          target={readableContact(identifier)}
          onVerify={(code) => dispatch({ type: 'verify-code', code })}
          onResend={() => dispatch({ type: 'request-code', kind, identifier })}
        />
      )
    }
    case 'binding': {
      const { bindType, codeRequested, contact = '' } = state
      // Binding has two halves under one step name: first the contact is asked for, then
      // codeRequested switches to the code. A bindType other than 'phone' asks for an email.
      if (!codeRequested) return <ContactStep {...props} kind={bindType === 'phone' ? 'phone' : 'email'} />
      return (
        <CodeStep
          {...props}
          title={loginText('codeTitle')}
          copy={loginText('codeSentTo')}
          target={readableContact(contact)}
          onVerify={(code) => dispatch({ type: 'verify-binding', code })}
          onResend={() => dispatch({ type: 'request-binding-code', contact })}
        />
      )
    }
    case 'sso-verification': {
      const { targetMasked, codeRequested } = state
      const copy = loginText('ssoVerificationCopy')
      // One request serves both the first sending and the resend.
      const request = () => dispatch({ type: 'request-sso-verification-code' })
      if (codeRequested)
        return (
          <CodeStep
            {...props}
            title={loginText('ssoVerificationTitle')}
            copy={copy}
            target={targetMasked}
            onVerify={(code) => dispatch({ type: 'verify-sso-verification', code })}
            onResend={request}
          />
        )
      // Nothing has been sent yet, so the user starts the code by hand. The replacement is a
      // function because a plain string would have patterns such as $& interpreted, and the masked
      // target must appear as it is.
      return (
        <>
          <LoginTitleBlock
            title={loginText('ssoVerificationTitle')}
            subtitle={copy.replace('{target}', () => targetMasked)}
            titleTestID="login.title"
          />
          {error ? <LoginErrorText testID="login.error">{error}</LoginErrorText> : null}
          <LoginPrimaryButton
            label={loginText('sendCode')}
            onPress={request}
            busy={isBusy}
            testID="login.submitButton"
          />
          <BackAction dispatch={dispatch} />
        </>
      )
    }
    case 'account-selection':
      return <AccountSelectionStep {...props} accounts={state.accounts} />
    case 'browser-redirect':
      // The flow continues in the browser, so only going back is offered. The label is inserted by
      // a function for the same reason as the masked target above.
      return (
        <>
          <LoginTitleBlock
            title={loginText('browserTitle')}
            subtitle={loginText('browserCopy').replace('{label}', () => state.label)}
            titleTestID="login.title"
          />
          <BackAction dispatch={dispatch} />
        </>
      )
    case 'error':
      // A code without a text of its own still gets the general message.
      return <Failure message={authErrorText(state.code) ?? loginText('errorFallback')} dispatch={dispatch} />
    case 'completed':
      // There is nothing more to ask, so the ring stays for as long as this state does.
      return <LoginLoadingRing />
  }
}

function BackAction({ dispatch }: Pick<LoginStepProps, 'dispatch'>) {
  // One callback for the back hook and the visible action, so both leave the step in the same way.
  const goBack = () => dispatch({ type: 'back' })
  useBackCloses(true, goBack)
  return <LoginTextAction label={loginText('back')} onPress={goBack} testID="login.backButton" />
}

/** The ways to sign in are on their way, or could not be fetched. */
function FirstStepMissing({ error, dispatch, isBusy }: LoginStepProps) {
  // While a retry runs, the old error may still be set; checking isBusy shows the ring instead of
  // the failure. With neither an error nor a request the ring is shown as well.
  return error && !isBusy ? <Failure message={error} dispatch={dispatch} /> : <LoginLoadingRing />
}

/**
 * Retry sends 'back' rather than repeating the failed action, whether the first step is missing or
 * the flow ended in an error.
 */
function Failure({ message, dispatch }: Pick<LoginStepProps, 'dispatch'> & { message: string }) {
  return (
    <>
      <LoginTitleBlock title={loginText('signInTitle')} titleTestID="login.title" />
      <LoginErrorText alone testID="login.error">
        {message}
      </LoginErrorText>
      <LoginPrimaryButton
        label={loginText('retry')}
        onPress={() => dispatch({ type: 'back' })}
        testID="login.retryButton"
      />
    </>
  )
}

function LoginLoadingRing() {
  const { colors } = useTheme()
  return (
    <View
      accessibilityRole="progressbar"
      accessibilityLabel={loginText('loading')}
      style={{ alignItems: 'center', gap: spacing.md, padding: spacing.xl }}
    >
      <SplashSpinner size={28} />
      <Text style={{ ...textStyles.bodySmall, color: colors.login.secondaryText }}>{loginText('loading')}</Text>
    </View>
  )
}
