import { useState } from 'react'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { useStore } from '@/lib/use-store'
import { resolveSessionUsageAccount } from '@/models/groups/provider-groups'
import { mobileProviderAccountTitle } from '@/models/providers/provider-account-title'
import { useDeviceProviders } from '@/models/providers/use-device-providers'
import { canUseLocalCodexRateLimitControl } from '@/models/usage/session-subscription'
import { appState } from '@/platform/device/app-state'
import type { RemoteSession } from '../../store/remote-session'
import { useSessionScreen } from '../session-screen-context'
import { useAfterTurn } from './use-after-turn'
import { useSessionMenuContextUsage } from './use-context-usage'
import { type SessionMenuUsage, useSessionMenuUsage } from './use-session-menu-usage'

export interface TaskUsage extends SessionMenuUsage {
  /** Empty while nobody has said who delivers the task's model. */
  providerName: string
  /** The computer that is signed in to the task's Codex subscription; null without one. */
  codexHost: MobileTamberTransport | null
  contextUsage: unknown
  contextLoading: boolean
  contextError: string | null
}

/** What the task has cost, what its account still allows and what fills its agent's memory, while somebody looks. */
export function useTaskUsage(session: RemoteSession, isShown: boolean): TaskUsage {
  const { place, transport } = useSessionScreen()
  const { deviceId } = place
  const isWatched = useStore(appState) === 'active' && isShown
  const account = resolveSessionUsageAccount({ ...session, sharedTaskGuest: isSharedTaskPeer(deviceId) })
  // The provider may be known only to the computer on which the agent runs.
  const accountDeviceId = account.kind === 'device' ? account.deviceId : deviceId
  const accountHost = useMobileTamberTransport(accountDeviceId)
  const provider = useDeviceProviders(accountDeviceId).providers.find(({ id }) => id === session.providerId)
  const reader = account.kind === 'host' ? transport : account.kind === 'device' ? accountHost : null
  const usage = useSessionMenuUsage(session, transport, isWatched, session.lastTurnEndedAt, provider, reader)

  const [contextError, setContextError] = useState<string | null>(null)
  const context = useSessionMenuContextUsage(session, transport, isWatched, setContextError)
  useAfterTurn(context.refresh)
  const { contextUsage, contextLoading } = context
  const codexHost = canUseLocalCodexRateLimitControl(session, provider) ? reader : null
  const providerName = provider ? mobileProviderAccountTitle(provider) : ''
  return { ...usage, providerName, codexHost, contextUsage, contextLoading, contextError }
}
