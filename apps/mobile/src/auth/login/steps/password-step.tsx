/*
 * Signs in with a user name and a password on one screen that opens in two stages. A first submit
 * with a name reveals the password field; a later one with a password dispatches both through the
 * consent check. Both fields and the button call the same submit, and the revealed flag decides
 * what it does.
 */
import { type ComponentRef, useEffect, useRef, useState } from 'react'
import type { TextInput } from 'react-native'
import { loginText } from '../../login-texts'
import type { LoginStepProps } from '../login-step-props'
import { LoginBackButton, LoginPrimaryButton } from '../widgets/login-buttons'
import { LoginConsentRow } from '../widgets/login-consent'
import { LoginSkinInput } from '../widgets/login-field'
import { LoginErrorText, LoginTitleBlock } from '../widgets/login-title-block'

/** The account's name first, its password once the name is there; who has given an address already is not asked again. */
export function PasswordStep({
  knownName = '',
  dispatch,
  consent,
  isBusy,
  error,
  clearError,
  onBack,
}: LoginStepProps & { knownName?: string; onBack: () => void }) {
  // Only the initial value: a known name that changes later does not overwrite what is in the
  // field.
  const [username, setUsername] = useState(knownName)
  const [password, setPassword] = useState('')
  const [revealed, setRevealed] = useState(knownName !== '')
  const passwordField = useRef<ComponentRef<typeof TextInput>>(null)
  // A refused password is typed again at once.
  useEffect(() => {
    // Waits until the request is over, since the field is not editable while busy. Because isBusy
    // is a dependency, the same error text twice in a row still brings the focus back. Before the
    // password field is revealed the ref is null and nothing happens.
    if (error && !isBusy) passwordField.current?.focus()
  }, [error, isBusy])
  const submit = () => {
    const name = username.trim()
    if (isBusy || !name) return
    if (!revealed) {
      // An error from an earlier attempt would otherwise stand beside a password field that was
      // not used yet.
      clearError()
      setRevealed(true)
      return
    }
    if (!password) return
    // The field is emptied whatever comes of the attempt. The callback below still sends what was
    // typed, because it closes over this render's value. The name is trimmed, the password goes
    // out exactly as entered.
    setPassword('')
    consent.run(() => dispatch({ type: 'password-login', username: name, password }))
  }
  return (
    <>
      <LoginBackButton label={loginText('back')} onPress={onBack} disabled={isBusy} testID="login.backButton" />
      <LoginTitleBlock title={loginText('usePassword')} titleTestID="login.title" />
      <LoginSkinInput
        value={username}
        onChangeText={setUsername}
        onSubmitEditing={submit}
        placeholder={loginText('usernamePlaceholder')}
        autoComplete="username"
        autoCapitalize="none"
        autoCorrect={false}
        editable={!isBusy}
        testID="login.usernameInput"
      />
      {revealed ? (
        <LoginSkinInput
          autoFocus
          ref={passwordField}
          value={password}
          onChangeText={setPassword}
          onSubmitEditing={submit}
          placeholder={loginText('passwordPlaceholder')}
          autoComplete="current-password"
          secureTextEntry
          editable={!isBusy}
          testID="login.passwordInput"
        />
      ) : null}
      {error ? <LoginErrorText testID="login.error">{error}</LoginErrorText> : null}
      <LoginPrimaryButton
        label={loginText(revealed ? 'signInAction' : 'continueAction')}
        onPress={submit}
        busy={isBusy}
        testID="login.submitButton"
      />
      <LoginConsentRow checked={consent.checked} onToggle={consent.toggle} />
    </>
  )
}
