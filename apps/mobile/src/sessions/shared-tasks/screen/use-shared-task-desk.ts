/*
 * Ties a desk to the life of a screen: it is built for one view and account, loaded once sharing
 * is available, and closed when it is replaced or the screen goes. A second hook handles leaving
 * the screen.
 */
import { useRouter } from 'expo-router'
import { useCallback, useEffect, useMemo, useRef } from 'react'
import { useAuth } from '@/auth/auth-context'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { getOfficialDeviceLinkApiBaseUrl } from '@/auth/session-realm'
import {
  useDeviceLinkOperations,
  useDeviceLinkState,
  useLatestDeviceLink,
} from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { useSharedTaskApi } from '../use-shared-task-api'
import { SharedTaskDesk } from './shared-task-desk'
import type { SharedTaskView } from './shared-task-view'

/** A desk for this view and this account, which reads what the screen shows as soon as that can be read. */
export function useSharedTaskDesk(view: SharedTaskView): SharedTaskDesk {
  const { user, accountGeneration } = useAuth()
  const { t } = useTranslation()
  const router = useRouter()
  const api = useSharedTaskApi()
  const link = useDeviceLinkOperations()
  const latestLink = useLatestDeviceLink()
  const isAvailable = useDeviceLinkState(({ sharedTaskAvailable }) => sharedTaskAvailable === true)
  const latest = useRef({ router, t, userName: user?.name })
  // Refreshed in each render, so that the desk's callbacks find the current router, translation
  // and name. As dependencies of the memo they would rebuild the desk and lose its state.
  latest.current = { router, t, userName: user?.name }
  // A caller may pass a new but equal object in each render; comparing its text keeps the same
  // desk.
  const viewKey = JSON.stringify(view)

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key holds the view, the generation the account
  const desk = useMemo(() => {
    // Taken once for each desk, so `isOwnerCurrent` asks about the account it was built for and
    // not about whoever signed in later.
    const owner = getMobileAuthOwner()
    return new SharedTaskDesk({
      ...{ view, api, link, accountId: owner.accountId, server: getOfficialDeviceLinkApiBaseUrl() },
      userName: () => latest.current.userName,
      isAvailable: () => latestLink().sharedTaskAvailable,
      isOwnerCurrent: () => isMobileAuthOwnerCurrent(owner),
      openSession: (params) => latest.current.router.replace({ pathname: '/sessions/[sessionId]', params }),
      hostDeviceName: () => latest.current.t('sharedTask.hostDevice'),
    })
  }, [viewKey, accountGeneration, api, link, latestLink])
  useEffect(() => () => desk.close(), [desk])
  useEffect(() => {
    if (isAvailable) void desk.load()
  }, [desk, isAvailable])
  return desk
}

/** Back to where the screen came from. */
export function useLeaveScreen(fallback: '/' | '/settings') {
  const router = useRouter()
  return useCallback(() => {
    // A screen opened directly, for instance from a link, has no history to go back to.
    if (router.canGoBack()) router.back()
    else router.replace(fallback)
  }, [router, fallback])
}
