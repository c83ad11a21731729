import { useCallback } from 'react'
import { useAuth } from '@/auth/auth-context'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { asRecord } from '@/lib/read-record'
import { frontScreen } from '@/ui/navigation/front-screen'
import { replaceScreens, seedConversation } from '../../conversation/use-teammate-navigation'
import { teammateResourceRoute } from '../teammate-routes'
import { awaitArrival, type Journey } from './arrival'

/**
 * Goes after a companion that moves: its conversation goes on at the new home, unless the user is elsewhere by then.
 * False when it has not shown up there.
 */
export function useFollowCompanion() {
  const link = useDeviceLinkOperations()
  const userId = useAuth().user?.id ?? ''
  const { language } = useTranslation()
  return useCallback(
    async (journey: Journey): Promise<boolean> => {
      const row = await awaitArrival(link, journey)
      // What began the move may be gone: the old conversation ends with it.
      const navigation = row && frontScreen.get()?.navigation
      if (navigation && showsCompanion(navigation.getState(), journey)) {
        seedConversation(row, userId, language)
        const leaving = { botId: journey.botId, deviceId: journey.from.deviceId }
        replaceScreens(navigation, teammateResourceRoute(row, language), leaving)
      }
      return row !== null
    },
    [link, userId, language],
  )
}

function showsCompanion({ routes, index }: { routes: { params?: object }[]; index: number }, { botId }: Journey) {
  const params = asRecord(routes[index]?.params)
  return params?.resourceId === botId || params?.botId === botId
}
