import { Redirect } from 'expo-router'
import { useAuth } from '@/auth/auth-context'
import { HomeScreen } from './home-screen'

/** The first route: the tasks of whoever is signed in. */
export function IndexScreen() {
  const { initialized, isAuthenticated } = useAuth()
  if (!initialized) return null
  return isAuthenticated ? <HomeScreen /> : <Redirect href="/login" />
}
