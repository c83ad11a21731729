/*
 * Takes the identifier of an organisation and dispatches its discovery, offering the entries of
 * the SSO history below the field. The history is drawn from a snapshot first and replaced once
 * hydration has finished. Choosing an entry only fills the field; the keyboard's submit and the
 * button then take the same path through the consent check.
 */
import { useEffect, useState } from 'react'
import { loginText } from '../../login-texts'
import { getSsoOrgHistorySnapshot, hydrateSsoOrgHistory } from '../flow/sso-org-history'
import type { LoginStepProps } from '../login-step-props'
import { LoginBackButton, LoginPrimaryButton } from '../widgets/login-buttons'
import { LoginSkinInput } from '../widgets/login-field'
import { LoginErrorText, LoginTitleBlock } from '../widgets/login-title-block'
import { LoginSsoOrgHistoryList } from '../widgets/sso-org-history-list'

/** Finds the way in that an organisation offers. */
export function OrganizationStep({
  dispatch,
  consent,
  isBusy,
  error,
  onBack,
}: LoginStepProps & { onBack: () => void }) {
  const [identifier, setIdentifier] = useState('')
  // The function itself is passed, so React calls it for the first render only.
  const [history, setHistory] = useState(getSsoOrgHistorySnapshot)
  // Set by the first focus and not reset on blur, so the list stays when the field loses focus.
  const [focused, setFocused] = useState(false)
  useEffect(() => {
    void hydrateSsoOrgHistory().then(setHistory)
  }, [])
  // Blank text and presses during a running request do nothing, so neither reaches the consent
  // check. The keyboard's submit relies on this as much as the button does.
  const look = (text: string) => {
    if (!isBusy && text.trim()) consent.run(() => dispatch({ type: 'discover-organization', identifier: text }))
  }
  return (
    <>
      <LoginBackButton label={loginText('back')} onPress={onBack} disabled={isBusy} testID="login.backButton" />
      <LoginTitleBlock
        title={loginText('organizationTitle')}
        subtitle={loginText('organizationSubtitle')}
        titleTestID="login.title"
      />
      <LoginSkinInput
        autoFocus
        value={identifier}
        onChangeText={setIdentifier}
        onFocus={() => setFocused(true)}
        onSubmitEditing={() => look(identifier)}
        placeholder={loginText('organizationPlaceholder')}
        autoCapitalize="none"
        autoCorrect={false}
        editable={!isBusy}
        testID="login.organizationInput"
      />
      {focused && history.length > 0 && !isBusy ? (
        <LoginSsoOrgHistoryList entries={history} value={identifier} onSelect={setIdentifier} />
      ) : null}
      {error ? <LoginErrorText testID="login.error">{error}</LoginErrorText> : null}
      <LoginPrimaryButton
        label={loginText('continueAction')}
        onPress={() => look(identifier)}
        busy={isBusy}
        testID="login.submitButton"
      />
    </>
  )
}
