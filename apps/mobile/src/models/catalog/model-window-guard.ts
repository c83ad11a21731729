import type { AgentKind } from 'tamber-shared/agent-kind'
import { readNumber } from '@/lib/read-record'

const FULL = 0.9

interface WindowSwitch {
  /** The computer itself sees to it that the conversation fits. */
  hostGuardSupported: boolean
  agentKind: AgentKind
  contextTokens: unknown
  currentContextWindow: unknown
  targetContextWindow: unknown
}

/** Whether a smaller model may not hold the conversation, as far as the phone can tell; what is not known counts as full. */
export function shouldBlockLegacyRemoteModelWindowSwitch(change: WindowSwitch): boolean {
  if (change.hostGuardSupported) return false
  const current = readNumber(change.currentContextWindow, Number.MIN_VALUE)
  const target = readNumber(change.targetContextWindow, Number.MIN_VALUE)
  if (change.agentKind === 'pi' || current === null || target === null) return true
  if (target >= current) return false
  const used = readNumber(change.contextTokens, 0)
  return used === null || used >= target * FULL
}
