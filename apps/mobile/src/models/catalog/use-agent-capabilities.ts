/*
 * Gives a component the capabilities of one agent on one computer, first from a shared cache and
 * then from the computer. An effect subscribes to the cache, opens the link and asks; a good
 * answer is committed to the cache, and the subscription carries it into the state. Raising the
 * attempt count runs that effect again, after a failure once the computer is back or when the
 * answer came too late for its generation.
 */
import { useEffect, useRef, useState } from 'react'
import type { AgentKind } from 'tamber-shared/agent-kind'
import {
  type MobileAgentCapabilities,
  normalizeMobileAgentCapabilities,
} from '@/device-link/provider/catalogs/agent-capabilities'
import {
  buildAgentCapabilitiesCacheKey,
  commitAgentCapabilities,
  getAgentCapabilitiesGeneration,
  getCachedAgentCapabilities,
  subscribeAgentCapabilities,
} from '@/device-link/provider/catalogs/agent-capabilities-cache'
import { useDeviceLinkOperations, useIsDeviceWithinReach } from '@/device-link/provider/device-link-context'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'

export interface KnownCapabilities {
  capabilities: MobileAgentCapabilities | null
  loading: boolean
  error: string | null
}
type State = KnownCapabilities & { of?: AgentKind }
const NOTHING: State = { capabilities: null, loading: false, error: null }

const cachedCapabilities = (deviceId: string, kind: AgentKind) =>
  getCachedAgentCapabilities(buildAgentCapabilitiesCacheKey(deviceId, kind))
/** Known before the first picture: a list of thousands of models is not put together twice. */
function knownAtOnce(deviceId: string, kind: AgentKind | null): State {
  const cached = kind && cachedCapabilities(deviceId, kind)
  return cached ? { of: kind, capabilities: cached, loading: false, error: null } : NOTHING
}

/** What an agent offers on a computer; the last known answer at once, then the present one. Null asks for nothing. */
export function useAgentCapabilities(deviceId: string, kind: AgentKind | null): KnownCapabilities {
  const transport = useMobileTamberTransport(deviceId)
  const { openLink } = useDeviceLinkOperations()
  const { t } = useTranslation()
  const [state, setState] = useState(() => knownAtOnce(deviceId, kind))

  // A computer that could not answer may do so once it is back.
  const hasFailed = useRef(false)
  // Held in a ref so that the effect below runs on a change of reach alone. With the error among
  // its dependencies, a failure while the computer is within reach would ask again at once, over
  // and over.
  hasFailed.current = state.error !== null
  const isWithinReach = useIsDeviceWithinReach(deviceId)
  const [attempt, setAttempt] = useState(0)
  useEffect(() => {
    if (isWithinReach && hasFailed.current) setAttempt((count) => count + 1)
  }, [isWithinReach])

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt asks again
  useEffect(() => {
    if (!deviceId || !kind) {
      setState(NOTHING)
      return
    }
    let isLive = true
    // Read before asking, so that the commit below can tell when the computer's entries were
    // dropped in the meantime.
    const generation = getAgentCapabilitiesGeneration(deviceId)
    const unsubscribe = subscribeAgentCapabilities(deviceId, kind, (capabilities) =>
      setState({ of: kind, capabilities, loading: false, error: null }),
    )
    const cached = cachedCapabilities(deviceId, kind)
    setState((known) => {
      // The same object back lets React skip a draw when the first state already held this cached
      // answer.
      if (cached && known.of === kind && known.capabilities === cached) return known
      const shown = cached ?? (known.of === kind ? known.capabilities : null)
      return { of: kind, capabilities: shown, loading: !cached, error: null }
    })
    const fail = (error: string) => {
      // A failure keeps the answer that was cached when this run began, so capabilities and an
      // error can stand together.
      if (isLive) setState({ of: kind, capabilities: cached, loading: false, error })
    }
    withTransientRemoteRetry(async () => {
      await openLink(deviceId)
      return transport.getCapabilities(kind)
    }).then(
      (answer) => {
        if (!isLive) return
        const capabilities = normalizeMobileAgentCapabilities(answer)
        if (!capabilities) return fail(t('session.common.capabilitiesUnsupported'))
        // While it was asked, all that was known of the computer was dropped.
        const isOutdated = !commitAgentCapabilities(deviceId, kind, generation, capabilities)
        if (isOutdated) setAttempt((count) => count + 1)
      },
      (error) => fail(humanizeRemoteError(error)),
    )
    return () => {
      // An answer that arrives after this is neither shown nor committed, and starts no new
      // attempt.
      isLive = false
      unsubscribe()
    }
  }, [deviceId, kind, attempt, transport, openLink, t])
  return state
}
