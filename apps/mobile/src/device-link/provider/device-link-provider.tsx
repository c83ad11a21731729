import { type ComponentType, type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { useAuth } from '@/auth/auth-context'
import { isMobileAuthOwnerCurrent, mobileAuthOwner } from '@/auth/auth-owner'
import { getSelfHostedRelayRouteGeneration } from '@/auth/self-hosted-relay'
import { errorMessage } from '@/lib/coded-error'
import { log } from '@/lib/log'
import { retry } from '@/lib/retry'
import { useStore } from '@/lib/use-store'
import { firstScreenShown } from '@/ui/navigation/first-screen'
import { useSelfHostedRelayRouteGeneration } from '../own-relay/relay-settings'
import { mobileSkeinScope } from '../skein/skein-preferences'
import { type AwaitedLink, createAwaitedLink } from './awaited-link'
import { DeviceLinkContext } from './device-link-context'
import { ProviderState } from './provider-state'

const NEXT_READ_MS = 2_000

interface ComputersCode {
  Computers: ComponentType<{ link: AwaitedLink }>
}
interface DeviceLinkProviderProps {
  /** Reads the code that reaches the computers. Nobody waits for it before there is something to see. */
  readCode: () => Promise<ComputersCode>
  children: ReactNode
}

/** Reaches the signed-in account's computers for everything below it. */
export function DeviceLinkProvider({ readCode, children }: DeviceLinkProviderProps) {
  const link = useAccountLink()
  const code = useComputersCode(readCode, link)
  return (
    <DeviceLinkContext.Provider value={link}>
      {/* Before the others: it runs when they ask. */}
      {code && <code.Computers link={link} />}
      {children}
    </DeviceLinkContext.Provider>
  )
}

/** The same as long as account and route are. */
function useAccountLink(): AwaitedLink {
  const { deviceId } = useAuth()
  // Known before the session is confirmed: a start without a network still belongs to somebody.
  const owner = useStore(mobileAuthOwner)
  const routeGeneration = useSelfHostedRelayRouteGeneration()
  const skeinGeneration = useStore(mobileSkeinScope)
  // What screens follow outlives a change of route, but never goes to another account's computers.
  const state = useMemo(() => beginState(owner.accountKey), [owner.accountKey])
  const link = useMemo(() => {
    const isCurrent = () =>
      isMobileAuthOwnerCurrent(owner) &&
      getSelfHostedRelayRouteGeneration() === routeGeneration &&
      mobileSkeinScope.get() === skeinGeneration
    return createAwaitedLink({ state, owner, deviceId, isCurrent })
  }, [state, owner, deviceId, routeGeneration, skeinGeneration])
  useEffect(() => link.refuse, [link])
  return link
}

function beginState(accountKey: string): ProviderState {
  const state = new ProviderState()
  // Nobody is told that they are offline while the way to their computers is only being read.
  if (accountKey) state.publish({ status: 'connecting' })
  return state
}

/** Null until it has been read. Where the network fails in the middle of a start, it is asked for until it comes. */
function useComputersCode(readCode: () => Promise<ComputersCode>, link: AwaitedLink): ComputersCode | null {
  const [code, setCode] = useState<ComputersCode | null>(null)
  const isDue = useStore(firstScreenShown)
  const latest = useRef(link)
  latest.current = link
  useEffect(() => {
    if (!isDue) return
    let isWanted = true
    const read = async () => {
      try {
        return await readCode()
      } catch (error) {
        log('warn', 'device-link', 'no way to the computers yet', { error: errorMessage(error) })
        latest.current.refuse()
        latest.current.scope.state.publish({ status: 'stopped' })
        throw error
      }
    }
    retry(read, { attempts: Number.POSITIVE_INFINITY, delayMs: () => NEXT_READ_MS, shouldRetry: () => isWanted }).then(
      (known) => isWanted && setCode(known),
      () => undefined,
    )
    return () => {
      isWanted = false
    }
  }, [isDue, readCode])
  return code
}
