import { Redirect } from 'expo-router'
import { useAuth } from '../auth-context'

/**
 * Where the browser comes back to from a sign-in. Somebody who is signed in already was adding an account; everybody else
 * is led to the sign-in screen.
 */
export function AuthReturnScreen() {
  const { initialized, isAuthenticated } = useAuth()
  return initialized && isAuthenticated ? <Redirect href="/add-account" /> : null
}
