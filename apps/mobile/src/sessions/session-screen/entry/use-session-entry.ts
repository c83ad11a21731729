import { useIsFocused } from 'expo-router'
import { useCallback, useEffect, useState, useSyncExternalStore } from 'react'
import { remoteErrorCode } from 'tamber-shared/remote-errors'
import { useAuth } from '@/auth/auth-context'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { retryRemoteSyncRead } from '@/device-link/remote-sync/sync-reads'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import { forgetRemoteResource } from '@/resources/remote-resource-snapshot'
import { remoteSessionStore } from '../../store/remote-session-store'
import { useCachedCompanionSession } from './use-cached-companion-session'

export const SESSION_ENTRY_LOOKUP_TIMEOUT_MS = 20_000

const GONE_CODES = ['NOT_FOUND', 'FORBIDDEN', 'PERMISSION_DENIED', 'ACCESS_REVOKED', 'DEVICE_REVOKED']

export type SessionEntryState = 'loading' | 'failed' | 'timedOut' | 'missing'
export interface SessionEntry {
  /** What kind of session it is; undefined until that is known. */
  source: string | null | undefined
  status: SessionEntryState
  /** The phone remembers it as the conversation of a companion, and nobody has said otherwise. */
  isRemembered: boolean
  retry: () => void
}

/** What the phone's own lists say of the session; undefined when they don't say. */
function useListedSource(deviceId: string, sessionId: string): string | null | undefined {
  return useSyncExternalStore(remoteSessionStore.subscribe, () => {
    const session = remoteSessionStore
      .getSessions()
      .find((row) => row.id === sessionId && (!deviceId || row.deviceLinkDeviceId === deviceId))
    return session?.source as string | null | undefined
  })
}

/** Whether the session may be shown, asking its computer when the phone doesn't know it. */
export function useSessionEntry(deviceId: string, sessionId: string, creationPending: boolean): SessionEntry {
  const { user, accountGeneration } = useAuth()
  const companion = useCachedCompanionSession(deviceId, sessionId)
  const { status, connectionEpoch, openLink, getPresenceAvailability } = useDeviceLink(deviceId)
  const transport = useMobileTamberTransport(deviceId)
  const focused = useIsFocused()
  const active = useStore(appState) === 'active'
  const listed = useListedSource(deviceId, sessionId)
  const presence = getPresenceAvailability(deviceId)
  const [attempt, setAttempt] = useState(0)
  /** Of this session on this computer for this account. */
  const scope = JSON.stringify([sessionId, deviceId, accountGeneration])
  const lookupKey = JSON.stringify([scope, connectionEpoch, status, presence, focused, active, attempt])
  const [lookup, setLookup] = useState<{ key: string; status: SessionEntryState | 'loaded' } | null>(null)
  const [found, setFound] = useState<{ scope: string; source: string | null } | null>(null)
  const [missingScope, setMissingScope] = useState<string | null>(null)
  const isMissing = missingScope === scope

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key holds all that asks for a new look
  useEffect(() => {
    if (listed !== undefined && !isMissing) {
      setFound({ scope, source: listed })
      return
    }
    if (creationPending || !focused || !active) return
    const settle = (outcome: SessionEntryState | 'loaded') => setLookup({ key: lookupKey, status: outcome })
    if (!sessionId || !deviceId) return settle('failed')
    const controller = new AbortController()
    const { signal } = controller
    settle('loading')
    const timer = setTimeout(() => {
      controller.abort()
      settle('timedOut')
    }, SESSION_ENTRY_LOOKUP_TIMEOUT_MS)
    /** It has gone, and with it what the phone remembered of the companion. */
    const settleGone = () => {
      setMissingScope(scope)
      if (companion && user) void forgetRemoteResource(user.id, companion.ref.id)
      settle('missing')
    }
    const read = async () => {
      await openLink(deviceId)
      return signal.aborted ? null : transport.getSession(sessionId)
    }
    // While nobody can answer, the card waits for the link or for its deadline.
    const canAsk = status === 'online' && (presence !== false || isSharedTaskPeer(deviceId))
    if (canAsk)
      retryRemoteSyncRead({ signal, isStale: () => signal.aborted }, read)
        .then((session) => {
          if (signal.aborted) return
          if (session?.id !== sessionId) return companion ? settleGone() : settle('missing')
          setMissingScope(null)
          setFound({ scope, source: (session.source as string | undefined) ?? null })
          settle('loaded')
        })
        .catch((error) => {
          if (signal.aborted) return
          if (GONE_CODES.includes(remoteErrorCode(error) ?? '')) settleGone()
          else settle('failed')
        })
        .finally(() => clearTimeout(timer))
    return () => {
      controller.abort()
      clearTimeout(timer)
    }
  }, [lookupKey, listed, isMissing, creationPending, transport, openLink])

  const source = listed !== undefined ? listed : found?.scope === scope ? found.source : undefined
  const current = lookup?.key === lookupKey && lookup.status !== 'loaded' ? lookup.status : 'loading'
  return {
    source: isMissing ? undefined : source,
    status: isMissing ? 'missing' : current,
    isRemembered: companion !== null && !isMissing && current !== 'missing',
    retry: useCallback(() => setAttempt((count) => count + 1), []),
  }
}
