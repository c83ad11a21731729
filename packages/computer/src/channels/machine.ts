/*
 * Reports the state of the machine and moves a task to another folder of this computer. The status
 * joins figures supplied by the options with a count of the running sessions. A move resolves the
 * target folder through files.inside and then patches the session, so a failure on the way leaves
 * the session unchanged.
 */
import { isRecord } from 'tamber-shared/is-record'
import { MACHINE_STATUS_CHANNEL, type MachineStatus } from 'tamber-shared/machine-status'
import { parseTaskMigrationRequest, TASK_MIGRATION_CHANNEL } from 'tamber-shared/task-migration'
import { invalidRequest, Refusal } from '../refusal.ts'
import { knownSession } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

export const machineChannels: ChannelGroup = (desktop) => {
  const { store, files, agents, sessions, options } = desktop
  return [
    serve(MACHINE_STATUS_CHANNEL, async (): Promise<MachineStatus> => {
      // The figures function is optional; its absence and an empty result end in the same refusal.
      const figures = await options.machine.figures?.(files.root)
      if (!figures) throw new Refusal('UNSUPPORTED_CAPABILITY', 'This computer knows nothing about its machine')
      // The order counts: the figures may replace capturedAt, but the three fields after them are
      // set here whatever the figures say.
      return {
        capturedAt: store.time(),
        ...figures,
        idleSeconds: null,
        onBattery: null,
        runningTasks: store.sessions().filter(({ id }) => agents.isRunning(id)).length,
      }
    }),
    serve(TASK_MIGRATION_CHANNEL, async ([argument]) => {
      if (!isRecord(argument)) throw invalidRequest('The argument must be a record')
      const request = parseTaskMigrationRequest(argument)
      if (request.action !== 'move-project')
        throw new Refusal('UNSUPPORTED_CAPABILITY', 'This computer only moves tasks between its own folders')
      const { id } = knownSession(desktop, request.sessionId)
      const workspaceKind = request.workingDir === null ? 'dialogue' : 'project'
      const workingDir = await files.inside(request.workingDir ?? files.root)
      // Without a folder the task becomes a dialogue: it works in the root and has no project.
      // With one, workingDir and projectDir are the same resolved path.
      const projectDir = request.workingDir === null ? null : workingDir
      sessions.patch(id, { workspaceKind, workingDir, projectDir, updatedAt: store.time() })
      return { projectMove: { sessionId: id, workspaceKind, workingDir } }
    }),
  ]
}
