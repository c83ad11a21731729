/** The conversation can be mended on the computer that runs the agent itself. */
export function canOfferCodexHistoryRecovery(failure: {
  agentKind?: string | null
  remoteHostId?: string | null
  agentDeviceId?: string | null
  running: boolean
  message?: string | null
}): boolean {
  const { agentKind, remoteHostId, agentDeviceId, running, message } = failure
  if (agentKind !== 'codex' || remoteHostId || agentDeviceId || running) return false
  return /stream disconnected before completion:\s*stream closed before response\.completed/i.test(message ?? '')
}
