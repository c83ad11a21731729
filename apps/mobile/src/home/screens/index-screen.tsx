import { Redirect } from 'expo-router'
import { useAuth } from '@/auth/auth-context'
import { HomeScreen } from './home-screen'

/** The first route: the tasks of whoever is signed in, as known from the last time while the session is renewed. */
export function IndexScreen() {
  const { initialized, isAuthenticated } = useAuth()
  if (isAuthenticated) return <HomeScreen />
  return initialized ? <Redirect href="/login" /> : null
}
