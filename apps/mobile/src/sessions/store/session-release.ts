import { inBackground } from './session-belongings'
import type { SessionParts } from './session-parts'

/**
 * Gives back what a session holds that was left. False while something of it is still at work or waits for the user; then
 * it is asked again when that ends.
 */
export function releaseSessionRuntimeState(parts: SessionParts, sessionId: string): boolean {
  const { access, belongings, budget, core, lifecycle, lists, removal, windows } = parts
  if (!sessionId || lifecycle.isVisible(sessionId)) return true
  if (access.isProtected(sessionId, false)) return false
  let isChanged = removal.dropRuntimeDetails(sessionId)
  if (access.getSessionRetention(sessionId) === 'schedule') {
    belongings.clearRemoteHistoryViews(undefined, sessionId)
    isChanged = removal.dropWindowState(sessionId) || isChanged
    windows.dropInvalidation(sessionId)
    const deviceId = lists.getSessionDeviceId(sessionId)
    if (deviceId) inBackground(belongings.replaceCachedSessionMessages(deviceId, sessionId, []))
  } else {
    budget.trim(sessionId)
    budget.enforceRegularMessageBudget()
  }
  if (isChanged) {
    core.bumpMessageVersion(sessionId)
    core.emit()
  }
  return true
}
