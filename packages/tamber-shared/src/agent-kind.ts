export const AGENT_KINDS = ['claude-code', 'codex', 'pi'] as const
export type AgentKind = (typeof AGENT_KINDS)[number]
export type RowAgentKind = 'cc' | 'codex' | 'pi'

/** What a record says, as the rest of the code names it; anything unknown counts as Claude Code. */
export function agentKindForSession(kind: unknown): AgentKind {
  return kind === 'codex' || kind === 'pi' ? kind : 'claude-code'
}
export function rowAgentKind(kind: AgentKind): RowAgentKind {
  return kind === 'claude-code' ? 'cc' : kind
}
