import { useNavigation } from 'expo-router'
import { useCallback } from 'react'
import type { ScreenNavigation } from '@/ui/navigation/front-screen'
import { botGroupRouteKey } from './group-route'

type GroupParams = Record<'deviceId' | 'groupId', string> & { messageId?: string }

/** From a thread to its group where that lies right below, with the message to show there. False where it doesn't. */
export function useBackToGroup(): (params: GroupParams) => boolean {
  const navigation = useNavigation() as unknown as ScreenNavigation
  return useCallback(
    (params) => {
      const state = navigation.getState()
      const index = state.index - 1
      const below = state.routes[index]
      if (!below?.name.endsWith('groups/[groupId]')) return false
      if (botGroupRouteKey({ ...below.params }) !== botGroupRouteKey(params)) return false
      navigation.reset({ ...state, index, routes: [...state.routes.slice(0, index), { ...below, params }] })
      return true
    },
    [navigation],
  )
}
