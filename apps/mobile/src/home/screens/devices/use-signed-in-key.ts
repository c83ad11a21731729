import { useAuth } from '@/auth/auth-context'

/** Names the account that is signed in. What belongs to one starts anew with the next, and once the session of the last run is back. */
export function useSignedInKey(): string {
  const { accountGeneration, initialized } = useAuth()
  return initialized ? String(accountGeneration) : 'starting'
}
