/*
 * Asks the host computer for the provider group of a task and returns it, or null while it is
 * unknown. Each answer is stored with the key of its question, and rendering compares the two.
 */
import { useEffect, useState } from 'react'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { parseSessionProviderGroup, type SessionProviderGroup } from './provider-groups'

interface GroupInput {
  enabled: boolean
  hostDeviceId: string
  sessionId: string
  /** Another provider, model or place of the agent is another question. */
  routeKey: string
}

/** The provider group in which a task works, while somebody wants to know. */
export function useSessionProviderGroup(input: GroupInput): SessionProviderGroup | null {
  const { enabled, hostDeviceId, sessionId, routeKey } = input
  const { invoke } = useDeviceLinkOperations()
  const key = JSON.stringify([hostDeviceId, sessionId, routeKey])
  const [known, setKnown] = useState<{ key: string; group: SessionProviderGroup | null } | null>(null)
  useEffect(() => {
    if (!enabled || !hostDeviceId || !sessionId) return
    let isCurrent = true
    const show = (group: SessionProviderGroup | null) => isCurrent && setKnown({ key, group })
    // A failed request is stored as null, just like a reply without a group.
    invoke(hostDeviceId, 'provider-group:remote', [{ action: 'session-group', sessionId }]).then(
      (reply) => show(parseSessionProviderGroup(reply, hostDeviceId)),
      () => show(null),
    )
    return () => {
      isCurrent = false
    }
  }, [enabled, hostDeviceId, sessionId, key, invoke])
  // After a change of route the old answer is still in the state; its key no longer matches, so it
  // is not shown.
  return enabled && known?.key === key ? known.group : null
}
