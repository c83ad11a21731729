/*
 * Switches a task to another agent: the wish is written into the local session record first, then
 * sent to the computer, and unless the computer defers it the record is then set to what the
 * computer holds. The screen's busy store lets one change run at a time and is released however
 * the call ends. The promise tells whether the switch was taken.
 */
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { normalizeSessionAgentSwitchIntent, type SessionAgentSwitchIntent } from '@/models/agents/agent-switch-intent'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import { useSessionScreen } from '../session-screen-context'
import { useWhileThere } from './use-while-there'

/** Lets the task go on with another agent: shown at once, and taken back when its computer does not agree. */
export function useAgentSwitch() {
  const { place, busy, errorLine } = useSessionScreen()
  const { deviceId, sessionId } = place
  const whileThere = useWhileThere(deviceId)

  return async function switchSessionAgentWithIntent(intent: SessionAgentSwitchIntent): Promise<boolean> {
    // Refused before busy is set, so the finally block below can't release the flag of another
    // change.
    if (!deviceId || busy.get() || isSharedTaskPeer(deviceId)) return false
    const show = (agentSwitchIntent: SessionAgentSwitchIntent | null) =>
      store.applySessionPatch(deviceId, sessionId, { agentSwitchIntent })
    const held = () =>
      whileThere(async (host) => normalizeSessionAgentSwitchIntent(await host.getSessionAgentSwitchIntent(sessionId)))
    // Read before the wish is shown, otherwise a rollback would restore the wish itself.
    const before = normalizeSessionAgentSwitchIntent(store.getSession(sessionId)?.agentSwitchIntent)
    busy.set(true)
    errorLine.set(null)
    show(intent)
    try {
      const { targetAgentKind, model, providerId, effort, fastMode, agentDeviceId } = intent
      const target = agentDeviceId === undefined ? undefined : { agentDeviceId }
      const choice = [targetAgentKind, model, providerId, effort, fastMode] as const
      const answer = await whileThere((host) => host.switchSessionAgent(sessionId, ...choice, target))
      // The computer keeps it until the next message.
      if (answer?.deferred === true) return true
      // The switch itself has succeeded, so a failed read must not reach the outer catch and undo
      // it: the wish is cleared and a reseed requested.
      show(
        await held().catch(() => {
          store.requestReseed(deviceId)
          return null
        }),
      )
      return true
    } catch (error) {
      // Until the computer says otherwise, what held before holds.
      show(before)
      errorLine.set(humanizeRemoteError(error))
      show(await held().catch(() => before))
      return false
    } finally {
      busy.set(false)
    }
  }
}
