/*
 * Renders the sign-in steps in which the user picks something: a method, an account, or whether to
 * go on with an organisation's realm. The steps keep no state of their own. They show what they
 * are given and report a press as an action to dispatch, except for the password row, which calls
 * back to its parent. While the flow is busy their rows are disabled, and an error appears under
 * the title.
 */
import type { LoginMethod } from 'tamber-shared/auth'
import { loginText } from '../../login-texts'
import type { Membership } from '../../service/auth-schemas'
import type { LoginFlowStep } from '../flow/login-flow'
import type { LoginStepProps } from '../login-step-props'
import {
  LoginBackButton,
  LoginMethodList,
  LoginMethodRow,
  LoginPrimaryButton,
  LoginTextAction,
} from '../widgets/login-buttons'
import { LoginErrorText, LoginTitleBlock } from '../widgets/login-title-block'
import { SocialSignIn } from './social-sign-in'

interface MethodChoiceProps extends LoginStepProps {
  /**
   * Shown as the subtitle and sent along when an email code is requested. An empty one leaves the
   * title without a subtitle.
   */
  email: string
  methods: LoginMethod[]
  onUsePassword: () => void
}

/** The ways in that an address or an organisation has. */
export function MethodChoiceStep({ email, methods, onUsePassword, ...props }: MethodChoiceProps) {
  // The shared props stay together in one object because SocialSignIn needs them whole; this step
  // reads just three of them itself.
  const { dispatch, isBusy, error } = props
  // Social methods go to SocialSignIn, which gets the full list, and the rest become rows. There
  // may be several sso entries, so their key is the connection id; the others are keyed by type
  // and must not occur twice.
  return (
    <>
      <LoginBackButton label={loginText('back')} onPress={() => dispatch({ type: 'back' })} testID="login.backButton" />
      <LoginTitleBlock title={loginText('methodTitle')} subtitle={email || undefined} titleTestID="login.title" />
      {error ? <LoginErrorText testID="login.error">{error}</LoginErrorText> : null}
      <SocialSignIn {...props} methods={methods} />
      <LoginMethodList>
        {methods.filter(hasRow).map((method) => (
          <MethodRow
            key={method.type === 'sso' ? method.connectionId : method.type}
            method={method}
            email={email}
            onUsePassword={onUsePassword}
            dispatch={dispatch}
            disabled={isBusy}
          />
        ))}
      </LoginMethodList>
    </>
  )
}

/**
 * Has to exclude the same types as hasRow below. The type predicate there is taken on trust by the
 * compiler, so a mismatch between the two would go unnoticed.
 */
type RowMethod = Exclude<LoginMethod, { type: 'phone_code' | 'social' }>
/** A code by text message needs a number, which the first step asks for; social accounts have round buttons. */
const hasRow = (method: LoginMethod): method is RowMethod => method.type !== 'phone_code' && method.type !== 'social'

interface MethodRowProps extends Pick<MethodChoiceProps, 'email' | 'onUsePassword' | 'dispatch'> {
  method: RowMethod
  disabled: boolean
}

/**
 * There is no default case. A new kind of login method needs a case here or an exclusion in
 * hasRow, or it ends up without a row.
 */
function MethodRow({ method, email, onUsePassword, dispatch, disabled }: MethodRowProps) {
  switch (method.type) {
    case 'email_code':
      return (
        <LoginMethodRow
          icon="email"
          title={loginText('methodEmailCode')}
          disabled={disabled}
          onPress={() => dispatch({ type: 'request-code', kind: 'email', identifier: email })}
          testID="login.method.emailCode"
        />
      )
    // Nothing is dispatched for a password: the parent decides what to show next, and no request
    // starts with this press.
    case 'password':
      return (
        <LoginMethodRow
          icon="person"
          title={loginText('methodPassword')}
          disabled={disabled}
          onPress={onUsePassword}
          testID="login.method.password"
        />
      )
    // The label travels with the connection id, so the flow can name the connection without
    // looking it up again.
    case 'sso': {
      const { connectionId, label } = method
      return (
        <LoginMethodRow
          title={label}
          disabled={disabled}
          onPress={() => dispatch({ type: 'start-sso-browser', connectionId, label })}
          testID={`login.method.sso.${connectionId}`}
        />
      )
    }
  }
}

/**
 * Lists the memberships to choose from when one sign-in leads to several accounts. An account
 * without an organisation is titled as the personal one, and the display name below tells similar
 * rows apart. Just the id is dispatched, so ids must be unique; they serve as keys too.
 */
export function AccountSelectionStep({
  accounts,
  dispatch,
  isBusy,
  error,
}: LoginStepProps & { accounts: Membership[] }) {
  return (
    <>
      <LoginBackButton label={loginText('back')} onPress={() => dispatch({ type: 'back' })} testID="login.backButton" />
      <LoginTitleBlock title={loginText('accountSelectionTitle')} titleTestID="login.title" />
      {error ? <LoginErrorText testID="login.error">{error}</LoginErrorText> : null}
      <LoginMethodList>
        {accounts.map((account) => (
          <LoginMethodRow
            key={account.id}
            icon={account.orgName ? 'enterprise' : 'person'}
            external={false}
            title={account.orgName ?? loginText('personalAccount')}
            subtitle={account.displayName}
            disabled={isBusy}
            onPress={() => dispatch({ type: 'select-account', accountId: account.id })}
            testID={`login.account.${account.id}`}
          />
        ))}
      </LoginMethodList>
    </>
  )
}

/**
 * Narrows the flow's state to this one step, which is what makes personalLoginAvailable readable
 * below.
 */
type RealmConfirmation = Extract<LoginFlowStep, { step: 'realm-confirmation' }>

export function RealmConfirmationStep({
  state,
  dispatch,
  isBusy,
  error,
}: LoginStepProps & { state: RealmConfirmation }) {
  // There is no back button at the top; the text action under the main button takes that part. If
  // a personal login is available it declines the realm and the flow can go on, otherwise it is
  // labelled as back and dispatches back. Label and action test the same flag and have to change
  // together.
  return (
    <>
      <LoginTitleBlock title={loginText('realmTitle')} subtitle={loginText('realmCopy')} titleTestID="login.title" />
      {error ? <LoginErrorText testID="login.error">{error}</LoginErrorText> : null}
      <LoginPrimaryButton
        label={loginText('realmConfirm')}
        onPress={() => dispatch({ type: 'confirm-realm' })}
        busy={isBusy}
        testID="login.confirmRealm"
      />
      <LoginTextAction
        label={loginText(state.personalLoginAvailable ? 'realmDecline' : 'back')}
        onPress={() => dispatch({ type: state.personalLoginAvailable ? 'decline-realm' : 'back' })}
        disabled={isBusy}
        testID="login.declineRealm"
      />
    </>
  )
}
