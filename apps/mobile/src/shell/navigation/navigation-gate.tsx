/*
 * Wraps the stack in its providers and runs the effects that depend on where the user is:
 * redirects, the way back home, the release of the splash and the notice of a restored account.
 * useGateRedirect tells whether the present route may stay, and its answer, joined with
 * initialized, holds back effects that must not run on a route about to be replaced. The providers
 * around the stack are keyed by account generation, so a change of account discards their state.
 */
import {
  DarkTheme,
  DefaultTheme,
  type Href,
  ThemeProvider as NavigationThemeProvider,
  useRouter,
  useSegments,
} from 'expo-router'
import { useEffect, useMemo, useRef } from 'react'
import { useAuth } from '@/auth/auth-context'
import { resolveStartupSplashHandoff, useLoginFirstLaunchLight } from '@/auth/login/first-launch-gate'
import { startupText } from '@/auth/startup-texts'
import { ChatInviteHost } from '@/chat/invitation/chat-invite-host'
import { ShownFileHost } from '@/files/preview/shown-file-host'
import { HomeRosterStoreProvider } from '@/home/data/roster/home-roster'
import { HomeSync } from '@/home/data/sync/home-sync'
import { MobileHome } from '@/home/screens/mobile-home'
import { usePendingRelayJoinIntent } from '@/invitations/relay-join'
import { usePendingSharedTaskInvitationIntent } from '@/invitations/shared-task-invitation'
import { showAlert } from '@/platform/device/alerts'
import { subscribeWayOut } from '@/platform/device/back-button'
import { StatusBar } from '@/platform/screen/status-bar'
import { createNavigationTheme } from '@/theme/navigation-theme'
import { useTheme } from '@/theme/theme-provider'
import { TaskArchiveUndoHost } from '@/ui/archive-undo/archive-undo-toast'
import { showFirstScreen } from '@/ui/navigation/first-screen'
import { TaskListContext } from '@/ui/panes/task-list-place'
import { useHomeStartupSplashRelease, useStartupSplash } from '../startup/startup-splash'
import { AdaptiveNavigationStack } from './adaptive-navigation-stack'
import { RecentMessageHistoriesProvider } from './recent-message-histories-provider'
import { resolveGateRedirect } from './redirect-rules'
import { ResidentHomeListProvider } from './resident-home-list-provider'
import { useSessionScreenAhead } from './use-session-screen-ahead'

/**
 * Takes the place of releaseSplash while the theme preference loads. As one constant function it
 * has the same identity on each render.
 */
const keepSplash = () => undefined

/** Shows the screens, each user where they belong, with the providers that live as long as the stack. */
export function NavigationGate() {
  const { accountGeneration, initialized } = useAuth()
  const { mode, colors, preferenceReady } = useTheme()
  const { releaseSplash, splashActive } = useStartupSplash()
  const { targetTheme } = resolveStartupSplashHandoff(useLoginFirstLaunchLight(), mode)
  // True means only that no redirect is due, not that the home screen is showing. It is also true
  // before auth is initialized, which is why the uses below pair it with initialized.
  const isAtHome = useGateRedirect()
  useAnotherAccountBeginsAtHome()
  useBackLeadsHome(initialized && isAtHome)
  useDeletionRestoredNotice()
  // Released before the stored theme is known, the splash would give way to the wrong one.
  useHomeStartupSplashRelease(preferenceReady ? releaseSplash : keepSplash, initialized && isAtHome)
  useFirstScreen(initialized && isAtHome)
  // Here the empty path is asked for as well, since isAtHome also holds on other permitted routes
  // such as the settings.
  useSessionScreenAhead(useSegments().join('/') === '' && initialized && isAtHome && !splashActive)

  const navigationTheme = useMemo(
    () => createNavigationTheme(mode === 'dark' ? DarkTheme : DefaultTheme, colors),
    [mode, colors],
  )
  // Under the splash the status bar follows the theme the splash is heading for, if there is one.
  // With targetTheme 'light' and mode 'dark' its icons are dark until the splash ends, and light
  // from then on.
  const shownMode = splashActive ? (targetTheme ?? mode) : mode
  return (
    <NavigationThemeProvider value={navigationTheme}>
      <StatusBar style={shownMode === 'dark' ? 'light' : 'dark'} />
      <TaskListContext.Provider value={MobileHome}>
        <RecentMessageHistoriesProvider key={accountGeneration}>
          <HomeRosterStoreProvider>
            <ResidentHomeListProvider>
              <HomeSync />
              <AdaptiveNavigationStack accountGeneration={accountGeneration} />
            </ResidentHomeListProvider>
          </HomeRosterStoreProvider>
        </RecentMessageHistoriesProvider>
      </TaskListContext.Provider>
      <TaskArchiveUndoHost />
      <ChatInviteHost />
      <ShownFileHost />
    </NavigationThemeProvider>
  )
}

/** True once the user is where they belong. */
function useGateRedirect(): boolean {
  const { initialized, isAuthenticated } = useAuth()
  const router = useRouter()
  const path = useSegments().join('/')
  const hasSharedTaskInvitation = usePendingSharedTaskInvitationIntent() !== null
  const hasRelayJoinLink = Boolean(usePendingRelayJoinIntent()?.link)
  // At the root the path is '', and splitting it gives [''], so a signed-out user there matches no
  // open route and gets '/login'.
  const target = resolveGateRedirect({
    initialized,
    isAuthenticated,
    segments: path.split('/'),
    hasSharedTaskInvitation,
    hasRelayJoinLink,
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same target may be called for from another route
  useEffect(() => {
    // Replacing leaves the refused route out of the history, so going back does not lead to it
    // again.
    if (target) router.replace(target as Href)
  }, [target, path, router])
  return target === null
}

/** The routes outlive a change of account: what was open belongs to the last one. */
function useAnotherAccountBeginsAtHome(): void {
  const userId = useAuth().user?.id
  const router = useRouter()
  // Holds the id seen by the last run of the effect. A ref suits it because changing it must not
  // cause a render.
  const lastUserId = useRef(userId)
  useEffect(() => {
    // Only a direct change from one id to another counts. From 'a' to 'b' the stack is dismissed
    // to home; from 'a' to no user and then to 'b' it is not, because signing out has already
    // cleared the remembered id.
    const isAnother = lastUserId.current && userId && lastUserId.current !== userId
    lastUserId.current = userId
    if (isAnother) router.dismissTo('/')
  }, [userId, router])
}

/** A screen that a link has opened has nothing behind it. */
function useBackLeadsHome(isSettled: boolean): void {
  const { isAuthenticated } = useAuth()
  const router = useRouter()
  const isHome = useSegments().join('/') === ''
  useEffect(() => {
    // Nothing is subscribed at home, when signed out or while a redirect is due, so the way out is
    // left alone there.
    if (!isSettled || !isAuthenticated || isHome) return
    return subscribeWayOut(() => {
      // While the stack has something to go back to, the answer is false and nothing is changed
      // here. Only with an empty history does home take the place of the screen.
      if (router.canGoBack()) return false
      router.replace('/')
      return true
    })
  }, [isSettled, isAuthenticated, isHome, router])
}

/** The home says itself when it is drawn: it waits for what is stored. */
function useFirstScreen(isSettled: boolean): void {
  const isHome = useSegments().join('/') === ''
  useEffect(() => {
    // On a settled route other than home, this effect reports the first screen on the home's
    // behalf, since the home screen is not there to do it.
    if (isSettled && !isHome) showFirstScreen()
  }, [isSettled, isHome])
}

function useDeletionRestoredNotice(): void {
  const { isAuthenticated, accountDeletionRestored, consumeAccountDeletionRestored } = useAuth()
  useEffect(() => {
    if (!isAuthenticated || !accountDeletionRestored) return
    // The flag is consumed before the alert goes up and does not wait for the user to dismiss it.
    consumeAccountDeletionRestored()
    showAlert({
      title: startupText('accountDeletionRestoredTitle'),
      message: startupText('accountDeletionRestoredCopy'),
    })
  }, [isAuthenticated, accountDeletionRestored, consumeAccountDeletionRestored])
}
