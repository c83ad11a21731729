/*
 * Shows the sign-in screen without props, hence without a close button.
 */
import { LoginScreen } from './login-screen'

export function LoginRoute() {
  return <LoginScreen />
}
