/** Names of the tools by which agents start other agents and keep their plans. */

export const PI_SUBAGENT_TOOL_NAME = 'subagent'
export const TASK_PLAN_TOOL_NAMES: ReadonlySet<string> = new Set(['TaskCreate', 'TaskUpdate', 'TaskGet', 'TaskList'])

export const isClaudeSubagentToolName = (name: string): boolean => name === 'Agent' || name === 'Task'

export function isSubagentSpawnToolName(name: string): boolean {
  return (
    isClaudeSubagentToolName(name) ||
    name === PI_SUBAGENT_TOOL_NAME ||
    name === 'collab:spawn' ||
    name === 'collab:spawnAgent'
  )
}

export const isAgentTaskToolName = (name: string): boolean =>
  isSubagentSpawnToolName(name) || name.startsWith('collab:')

export const isAgentPlanToolName = (name: string): boolean =>
  name === 'TodoWrite' || name === 'update_plan' || TASK_PLAN_TOOL_NAMES.has(name)

/** What a subagent's tool returns when it failed. */
export const isSubagentResultError = (result: unknown): boolean =>
  typeof result === 'string' && result.trimStart().startsWith('<tool_use_error>')
