/*
 * Ties one signed-in session to the life of a mounted component and hands its state to React. An
 * effect creates the session, feeds it the links that reach the app and tears it down again, and
 * nothing below is rendered until the session exists. An inner component then follows the
 * session's state and turns it into the context value that the screens read.
 */
import { type ReactNode, useEffect, useMemo, useState } from 'react'
import { systemClock } from '@/lib/clock'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import { browserEndsApp, openAuthSession } from '@/platform/device/auth-browser'
import { getInitialUrl, subscribeIncomingUrls } from '@/platform/device/links'
import { networkState } from '@/platform/network/network-state'
import { accountPorts, clearCachesWithAccount } from './account-features'
import { authClientFor } from './auth-client'
import { AuthReactContext } from './auth-context'
import { AuthSession, authContextOf } from './auth-session'
import { acquireNativeSocialCredential } from './login/social/native-social'

function openSession(): AuthSession {
  return new AuthSession({
    clock: systemClock,
    appState,
    followNetwork: networkState.subscribe,
    clientFor: authClientFor,
    openAuthSession,
    browserEndsApp,
    acquireNativeSocialCredential,
    ...accountPorts,
  })
}

/** Holds the signed-in session for everything below it. Mounted once, when the service addresses are known. */
export function AuthProvider({ children }: { children: ReactNode }) {
  const [session, setSession] = useState<AuthSession | null>(null)
  useEffect(() => {
    const stopClearing = clearCachesWithAccount()
    const opened = openSession()
    setSession(opened)
    // A start without a link yields null, which is dropped here.
    const receive = (url: string | null) => {
      if (url) void opened.receiveLink(url)
    }
    const unsubscribe = subscribeIncomingUrls(receive)
    void getInitialUrl().then(receive)
    // Undone in the reverse order of setting up, so the link listener is gone before its session
    // is disposed.
    return () => {
      unsubscribe()
      opened.dispose()
      stopClearing()
    }
  }, [])
  return session && <SessionProvider session={session}>{children}</SessionProvider>
}

function SessionProvider({ session, children }: { session: AuthSession; children: ReactNode }) {
  const state = useStore(session.core.state)
  // The operations keep their identity, so only a new state makes a new context value.
  const context = useMemo(() => authContextOf(state, session.operations), [state, session])
  return <AuthReactContext.Provider value={context}>{children}</AuthReactContext.Provider>
}
