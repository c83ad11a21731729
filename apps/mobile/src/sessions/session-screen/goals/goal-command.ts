import type { GoalStatus } from 'tamber-shared/records'
import { type GoalCommand, parseGoalCommand } from './goal-limits'

export interface GoalOperations {
  getStatus: (sessionId: string) => Promise<GoalStatus | null>
  clear: (sessionId: string) => Promise<unknown>
  set: (request: { sessionId: string; objective: string }) => Promise<unknown>
}
export interface GoalCommandResult {
  command: GoalCommand
  /** Missing when the change went through and only the look at it afterwards did not. */
  status?: GoalStatus | null
}

/** Does what stands behind "/goal", and tells how the goal stands then. */
export async function executeMobileGoalCommand(
  args: string,
  sessionId: string,
  goal: GoalOperations,
): Promise<GoalCommandResult> {
  const command = parseGoalCommand(args)
  if (command.action === 'open-dialog') return { command, status: await goal.getStatus(sessionId) }
  if (command.action === 'clear') await goal.clear(sessionId)
  else await goal.set({ sessionId, objective: command.objective })
  return goal.getStatus(sessionId).then(
    (status) => ({ command, status }),
    () => ({ command }),
  )
}
