/*
 * Builds the one-line label for an agent's move to another place, or null when the data holds no
 * target.
 */
import type { UnknownRecord } from '@/lib/read-record'
import { mobileAgentLabel } from '@/models/agents/agent-names'
import { readAgentSwitchLocationTarget } from '@/models/agents/agent-switch-intent'

const KEY = 'message.systemCard.agentSwitchLocation'

/** Where the agent went on, and which one, when it moved to another computer. */
export function formatAgentSwitchLocationLabel(
  data: UnknownRecord,
  translate: (key: string, values?: Record<string, unknown>) => string,
): string | null {
  const target = readAgentSwitchLocationTarget(data)
  if (!target) return null
  const places = { thisComputer: `${KEY}ThisComputer`, otherComputer: `${KEY}OtherComputer` }
  const place = target.kind === 'named' ? translate(KEY, { device: target.name }) : translate(places[target.kind])
  const [from, to] = [mobileAgentLabel(data.fromAgentKind), mobileAgentLabel(data.toAgentKind)]
  // False for other reasons, so the filter below drops it.
  const reason = data.switchReason === 'quota-rebalance' && translate(`${KEY}QuotaRebalance`)
  // The labels are compared, not the raw kinds: if both read the same, only place and reason
  // remain, as in "place · reason".
  return [place, from !== to && to, reason].filter(Boolean).join(' · ')
}
