import type { GoalStatus, InputProjection } from 'tamber-shared/records'
import type { MessageWindows } from './message-windows'
import type { PendingInteractions } from './pending-interactions'
import type { RunStatuses } from './run-status'
import type { SessionLists } from './session-lists'
import type { StoreCore } from './store-core'
import type { StreamingText } from './streaming-text'

/** The store's collaborators, each with one kind of thing. */
export interface SessionParts {
  core: StoreCore
  lists: SessionLists
  windows: MessageWindows
  streaming: StreamingText
  interactions: PendingInteractions
  runs: RunStatuses
  projections: Map<string, { projection: InputProjection | null; epoch: number }>
  goals: Map<string, GoalStatus | null>
  /** The session is gone: so is all that hangs on it. */
  forget(sessionId: string): void
}
