import { useCallback } from 'react'
import { useAuth } from '@/auth/auth-context'
import { type HomeLastTeammate, saveHomeNavigationPreferences } from './home-account-preferences'

/** Remembers with whom the user talked last. A phone that can't write that down opens the conversation all the same. */
export function useSelectTeammate() {
  const userId = useAuth().user?.id ?? ''
  return useCallback(
    (lastTeammate: HomeLastTeammate) => saveHomeNavigationPreferences(userId, { lastTeammate }).catch(() => undefined),
    [userId],
  )
}
