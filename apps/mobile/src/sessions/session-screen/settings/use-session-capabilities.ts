import { useEffect, useState } from 'react'
import { type AgentKind, agentKindForSession } from 'tamber-shared/agent-kind'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { useTranslation } from '@/i18n/use-translation'
import { type MobileAgentCapabilities, normalizeMobileAgentCapabilities } from '@/models/catalog/agent-capabilities'
import {
  buildAgentCapabilitiesCacheKey,
  commitAgentCapabilities,
  getAgentCapabilitiesGeneration,
  getCachedAgentCapabilities,
  isAgentCapabilitiesGenerationCurrent,
  subscribeAgentCapabilities,
} from '@/models/catalog/agent-capabilities-cache'
import { formatRemoteError } from '../../presentation/errors/remote-error'
import { useSessionScreen } from '../session-screen-context'

export interface SessionCapabilities {
  capabilities: MobileAgentCapabilities | null
  loading: boolean
  error: string | null
}
const NOTHING: SessionCapabilities & { of?: AgentKind } = { capabilities: null, loading: false, error: null }

/** What the session's agent offers on its computer. */
export function useSessionCapabilities(): SessionCapabilities {
  const { session } = useSessionScreen()
  return useAgentCapabilities(session && agentKindForSession(session.agentKind))
}

/** What an agent offers on this computer; the last known answer at once, then the present one. */
export function useAgentCapabilities(kind: AgentKind | null): SessionCapabilities {
  const { place, transport } = useSessionScreen()
  const { deviceId } = place
  const { openLink } = useDeviceLinkOperations()
  const { t } = useTranslation()
  const [state, setState] = useState(NOTHING)

  useEffect(() => {
    if (!deviceId || !kind) {
      setState(NOTHING)
      return
    }
    let isLive = true
    const generation = getAgentCapabilitiesGeneration(deviceId)
    const isCurrent = () => isLive && isAgentCapabilitiesGenerationCurrent(deviceId, generation)
    const unsubscribe = subscribeAgentCapabilities(deviceId, kind, (capabilities) =>
      setState({ of: kind, capabilities, loading: false, error: null }),
    )
    const cached = getCachedAgentCapabilities(buildAgentCapabilitiesCacheKey(deviceId, kind))
    setState(({ of, capabilities }) => {
      const shown = cached ?? (of === kind ? capabilities : null)
      return { of: kind, capabilities: shown, loading: !cached, error: null }
    })
    const fail = (error: string) => {
      if (isCurrent()) setState({ of: kind, capabilities: cached, loading: false, error })
    }
    withTransientRemoteRetry(async () => {
      await openLink(deviceId)
      return transport.getCapabilities(kind)
    }).then(
      (answer) => {
        if (!isCurrent()) return
        const capabilities = normalizeMobileAgentCapabilities(answer)
        if (capabilities) commitAgentCapabilities(deviceId, kind, generation, capabilities)
        else fail(t('session.common.capabilitiesUnsupported'))
      },
      (error) => fail(formatRemoteError(error)),
    )
    return () => {
      isLive = false
      unsubscribe()
    }
  }, [deviceId, kind, transport, openLink, t])
  return state
}
