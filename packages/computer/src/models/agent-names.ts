/*
 * Gives each agent kind its display name, and checks whether an unknown value is such a kind.
 */
import { AGENT_KINDS, type AgentKind } from 'tamber-shared/agent-kind'

const NAMES: Record<AgentKind, string> = { 'claude-code': 'Claude Code', codex: 'Codex', pi: 'Pi' }

export const agentName = (agent: AgentKind): string => NAMES[agent]
export const isAgentKind = (value: unknown): value is AgentKind => AGENT_KINDS.some((kind) => kind === value)
