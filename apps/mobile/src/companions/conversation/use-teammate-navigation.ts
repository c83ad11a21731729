/*
 * Opens companions and goes back from them, with one lock shared by the actions. Opening first
 * waits for the choice to be written, then moves only if the screen is still shown and the account
 * is the same. An opening either pushes a route or rewrites the stack, so that the conversation
 * left behind is not found below the new one. For a listed row the session store is filled before
 * the move, so the new screen has something to show.
 */
import { useNavigation } from 'expo-router'
import { useMemo, useRef } from 'react'
import { Keyboard } from 'react-native'
import { useAuth } from '@/auth/auth-context'
import { useTranslation } from '@/i18n/use-translation'
import { readName } from '@/lib/read-record'
import { useIsShown } from '@/lib/use-is-shown'
import type { RemoteCollectionRow, RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import type { ScreenNavigation } from '@/ui/navigation/front-screen'
import { type Push, useGuardedPush } from '@/ui/navigation/guarded-push'
import type { RouteRecord } from '@/ui/navigation/task-list-destinations'
import {
  staleCompanionChatCount,
  type TeammateIdentity,
  teammateIdentity,
  teammateResourceRoute,
  teammateSessionPreview,
} from '../cloud/teammate-routes'
import { useTaskListBack } from '../cloud/use-task-list-back'

interface OpenOptions {
  /** The present screen gives way. */
  replace?: boolean
  /** The companion whose screens are left: those right below the present one go, too. */
  leaving?: { botId: string; deviceId: string }
  /** Its settings open at this page. */
  settings?: string
}
export interface CreatedTeammate {
  id: string
  collectionId: string
  kind: string
}
interface NavigationOptions {
  /**
   * It is awaited before moving, so a rejection here stops the navigation and reaches the caller.
   */
  push?: Push
  /** Remembers the choice before anything moves. */
  selectTeammate?(identity: TeammateIdentity): Promise<void>
}

/** How companions are opened and left, from wherever they are listed. One at a time: an impatient finger opens nothing twice. */
export function useTeammateNavigation(options: NavigationOptions = {}) {
  const guardedPush = useGuardedPush(options.push)
  const { user, accountGeneration } = useAuth()
  const { language } = useTranslation()
  const navigation = useNavigation() as unknown as ScreenNavigation
  const back = useTaskListBack()
  const latest = useRef({ options, push: guardedPush, user, accountGeneration, language, navigation, back })
  // Written on every render, so the memoized actions below read current values, even after an
  // await, without being made anew.
  latest.current = { options, push: guardedPush, user, accountGeneration, language, navigation, back }
  // Holds the account generation for which an opening is under way, or null. A plain flag would
  // let an opening begun under one account block the next account.
  const opening = useRef<number | null>(null)
  const isShown = useIsShown()

  // The returned actions keep their identity for as long as isShown does, so they can serve as
  // dependencies elsewhere.
  return useMemo(() => {
    const isOpening = () => opening.current === latest.current.accountGeneration
    /** Goes there unless the account or the screen has changed while the choice was written. */
    async function choose(identity: TeammateIdentity, go: () => void): Promise<void> {
      // The lock is taken below before the first await, so a second tap in the same moment already
      // finds it and returns.
      if (isOpening()) return
      const generation = latest.current.accountGeneration
      opening.current = generation
      Keyboard.dismiss()
      try {
        await latest.current.options.selectTeammate?.(identity)
        // Both may have changed during the await. Without this check a late write would move a
        // screen that the user has already left.
        if (isShown() && latest.current.accountGeneration === generation) go()
      } finally {
        // Runs after a failure too, or nothing could be opened any more. The comparison keeps an
        // old opening that ends late from releasing the lock of a newer account.
        if (opening.current === generation) opening.current = null
      }
    }
    return {
      returnHome() {
        // Going back is ignored while an opening is under way, so the two cannot both move the
        // stack.
        if (!isOpening()) latest.current.back()
      },
      async openTeammate(row: RemoteCollectionRow, { replace, leaving, settings }: OpenOptions = {}) {
        const identity = teammateIdentity(row)
        if (!identity) return
        await choose(identity, () => {
          // Read only now, after the wait, so language and navigation state are the present ones.
          const { language: locale, navigation: stack, push } = latest.current
          // Has to come before the move, so that the session is in the store when its screen first
          // renders.
          seedConversation(row, latest.current.user?.id ?? '', locale)
          const route = teammateResourceRoute(row, locale, settings)
          if (replace) replaceScreens(stack, route, leaving)
          else push(route)
        })
      },
      async openCreatedTeammate({ deviceId, deviceName }: RemoteResourceTarget, created: CreatedTeammate) {
        const { id: resourceId, collectionId, kind: resourceKind } = created
        // Device, resource and collection each need a readable name, and only a bot is opened;
        // anything else is silently ignored.
        if (![deviceId, resourceId, collectionId].every((id) => readName(id)) || resourceKind !== 'bot') return
        await choose({ deviceId, collectionId, resourceKind, resourceId }, () =>
          latest.current.push({
            pathname: '/resources/[collectionId]/[resourceId]',
            params: { deviceId, deviceName, collectionId, resourceKind, resourceId },
          }),
        )
      },
    }
  }, [isShown])
}

/** The conversation opens at once, before its computer has said more of it. */
export function seedConversation(row: RemoteCollectionRow, userId: string, language: string): void {
  const preview = teammateSessionPreview(row, userId, language)
  // A session that already belongs to a device is left alone, so a preview never overwrites fuller
  // data.
  if (!preview || remoteSessionStore.getSessionDeviceId(preview.id)) return
  // Catches a session that is listed without a known device.
  if (remoteSessionStore.getSessions().some(({ id }) => id === preview.id)) return
  remoteSessionStore.upsertDeviceSession(row.host.deviceId, row.host.deviceName, preview)
}

export function replaceScreens(
  navigation: ScreenNavigation,
  route: RouteRecord,
  leaving: OpenOptions['leaving'],
): void {
  const state = navigation.getState()
  // Only the routes up to the present one count; any beyond the index are dropped.
  const routes = state.routes.slice(0, state.index + 1)
  const stale = leaving ? staleCompanionChatCount(routes, leaving.botId, leaving.deviceId) : 0
  // The present screen goes together with the stale ones below it. With four routes and one stale,
  // slice(0, 2) keeps the first two.
  const kept = routes.slice(0, routes.length - 1 - stale)
  const name = route.pathname.slice(1)
  // The time in the key sets this screen apart from an earlier one of the same name, so it mounts
  // afresh instead of taking over old state.
  const top = { key: `${name}-${Date.now().toString(36)}`, name, params: route.params }
  // The new screen is put after the kept ones, so their count is its index: two kept give index 2.
  navigation.reset({ ...state, index: kept.length, routes: [...kept, top] })
}
