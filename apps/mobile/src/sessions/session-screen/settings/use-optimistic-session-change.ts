import { useCallback } from 'react'
import type { SessionPatch } from 'tamber-shared/records'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import { useSessionScreen } from '../session-screen-context'
import { useWhileThere } from './use-while-there'

interface ChangeOptions {
  /** After a failure the computer is asked what holds now: it may have taken the change and been unable to say so. */
  recover?: 'refetch'
}

const fieldsOf = (record: object, patch: SessionPatch): SessionPatch =>
  Object.fromEntries(Object.keys(patch).map((field) => [field, (record as SessionPatch)[field]]))

/** Shows a change of the session at once and takes it back when its computer does not agree. One at a time. */
export function useOptimisticSessionChange() {
  const { place, session, busy, errorLine } = useSessionScreen()
  const { deviceId, sessionId } = place
  const whileThere = useWhileThere(deviceId)
  return useCallback(
    async (
      action: (host: MobileTamberTransport) => Promise<unknown>,
      patch?: SessionPatch,
      options: ChangeOptions = {},
    ): Promise<boolean> => {
      if (busy.get()) return false
      busy.set(true)
      errorLine.set(null)
      const before = patch && session ? fieldsOf(session, patch) : null
      const show = (fields: SessionPatch) => store.applySessionPatch(deviceId, sessionId, fields)
      try {
        if (before && patch) show(patch)
        if ((await whileThere(action)) !== false) return true
        if (before) show(before)
        return false
      } catch (error) {
        // Until the computer says otherwise, what held before holds.
        if (before) show(before)
        errorLine.set(humanizeRemoteError(error))
        const isWanted = before && patch && options.recover === 'refetch'
        const fresh = isWanted ? await whileThere((host) => readFields(host, patch)).catch(() => null) : null
        if (fresh) show(fresh)
        return false
      } finally {
        busy.set(false)
      }

      async function readFields(host: MobileTamberTransport, changed: SessionPatch): Promise<SessionPatch> {
        const [record, intent] = await Promise.all([
          host.getSession(sessionId),
          'agentSwitchIntent' in changed ? host.getSessionAgentSwitchIntent(sessionId) : null,
        ])
        const fields = fieldsOf(record, changed)
        return 'agentSwitchIntent' in changed ? { ...fields, agentSwitchIntent: intent } : fields
      }
    },
    [deviceId, sessionId, session, busy, errorLine, whileThere],
  )
}
