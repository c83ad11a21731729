/** What people call an agent: what is neither of the two others counts as the first. */
export const mobileAgentLabel = (agentKind: unknown): string =>
  agentKind === 'codex' ? 'Codex' : agentKind === 'pi' ? 'Pi' : 'Claude Code'

/** What tasks are filtered by. */
export const mobileAgentVendor = (agentKind: unknown): 'cc' | 'codex' | 'pi' =>
  agentKind === 'codex' || agentKind === 'pi' ? agentKind : 'cc'
