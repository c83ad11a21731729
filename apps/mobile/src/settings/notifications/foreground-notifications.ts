import type { ForegroundPresentation } from '@/platform/notifications/notifications-types'
import { notificationService } from './notification-service'
import { readPushEnabled } from './push/push-preferences'
import { parseNotificationResponseDeepLink } from './taps/notification-deep-link'

interface ScreenRoute {
  pathname: string
  deviceId?: string
  threadRootId?: string
}

/** The notification tells of what the user is looking at. */
export function isNotificationRouteVisible(route: string, onScreen: ScreenRoute): boolean {
  const [path, query] = route.split(/[?#]/)
  const parameters = new URLSearchParams(query)
  const isSame = (name: 'deviceId' | 'threadRootId') => (parameters.get(name) ?? undefined) === onScreen[name]
  return path === onScreen.pathname && isSame('deviceId') && isSame('threadRootId')
}

/** Decides how a notification shows while the user has the app open: tasks quietly, groups with a sound. */
export function configureForegroundNotificationBehavior(
  isReading: (route: string) => boolean = () => false,
  isSignedIn: () => boolean = () => true,
): void {
  notificationService.setForegroundRule(async (notification): Promise<ForegroundPresentation> => {
    const route = parseNotificationResponseDeepLink({ notification })
    const isWanted = (await readPushEnabled()) && isSignedIn()
    if (!route || !isWanted || isReading(route)) return 'hidden'
    return route.startsWith('/companions/groups/') ? 'loud' : 'silent'
  })
}
