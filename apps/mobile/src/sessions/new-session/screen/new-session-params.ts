import { readName } from '@/lib/read-record'
import { type RemoteTaskSuggestionId, readTaskSuggestionId } from '../task-suggestions'

/** What the route `sessions/new` may be opened with. */
export interface NewSessionParams extends Record<string, string | undefined> {
  deviceId?: string
  deviceName?: string
  /** The folder of the project in which the task is to begin. */
  workingDir?: string
  /** A ready-made first task, by its id. */
  suggestion?: RemoteTaskSuggestionId
  /** A text to begin with. */
  draft?: string
  /** The failed creation whose text comes back. */
  recoverySessionId?: string
}

/** A link can carry anything, and the same name twice. */
export function readNewSessionParams(route: Record<string, unknown>): NewSessionParams {
  const text = (name: string) => readName([route[name]].flat()[0]) ?? undefined
  return {
    deviceId: text('deviceId'),
    deviceName: text('deviceName'),
    workingDir: text('workingDir'),
    suggestion: readTaskSuggestionId(text('suggestion')) ?? undefined,
    draft: text('draft'),
    recoverySessionId: text('recoverySessionId'),
  }
}
