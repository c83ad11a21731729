import { type Clock, systemClock } from '@/lib/clock'
import { ActiveSessionSnapshots } from './active-session-snapshots'
import { ArrivingMessages } from './arriving-messages'
import { DeletedRows } from './deleted-rows'
import { DeviceDepartures } from './device-departures'
import { DeviceDirectory } from './device-directory'
import { GoalStatuses } from './goal-statuses'
import { InputProjections } from './input-projections'
import { LatestMessagePages } from './latest-message-page'
import { ListMutationEpochs } from './list-mutation-epochs'
import { LiveActivities } from './live-activities'
import { LivePlans } from './live-plans'
import { LiveRowAnchors } from './live-row-anchors'
import { LiveRows } from './live-rows'
import { MessageBudget } from './message-budget'
import { MessageWindowWrites } from './message-window-writes'
import { MessageWindows } from './message-windows'
import { PendingInteractions } from './pending-interactions'
import { ProtectedQuestions } from './protected-questions'
import { RowOrigins } from './row-origins'
import { RunStatuses } from './run-status'
import { SessionAccess } from './session-access'
import { type SessionBelongings, sessionBelongings } from './session-belongings'
import { SessionEvents } from './session-events'
import { SessionListFollowUps } from './session-list-followups'
import { SessionListNotices } from './session-list-notices'
import { SessionLists } from './session-lists'
import { createSessionMessageLifecycleController, type SessionMessageLifecycle } from './session-message-lifecycle'
import { createPendingWriteTracker, type PendingWriteTracker } from './session-meta-writes'
import { SessionPreviews } from './session-previews'
import { releaseSessionRuntimeState } from './session-release'
import { SessionRemoval } from './session-removal'
import { SessionStateSources } from './session-state-sources'
import { SessionTaskUpdates } from './session-task-updates'
import { StoreCore } from './store-core'
import { StreamingText } from './streaming-text'
import { WindowCoverage } from './window-coverage'
import { WorktreePreferences } from './worktree-preferences'

export interface SessionStoreOptions {
  clock?: Clock
  lifecycle?: SessionMessageLifecycle
  pendingWrites?: PendingWriteTracker
  belongings?: SessionBelongings
}

/** The store's parts, each with one kind of thing; every one names those that it talks to. */
export interface SessionParts {
  clock: Clock
  core: StoreCore
  lifecycle: SessionMessageLifecycle
  pendingWrites: PendingWriteTracker
  belongings: SessionBelongings

  // Lists of sessions, and the computers that they come from
  lists: SessionLists
  followUps: SessionListFollowUps
  notices: SessionListNotices
  epochs: ListMutationEpochs
  directory: DeviceDirectory
  worktrees: WorktreePreferences
  previews: SessionPreviews

  // Messages
  access: SessionAccess
  windows: MessageWindows
  coverage: WindowCoverage
  deleted: DeletedRows
  origins: RowOrigins
  budget: MessageBudget
  writes: MessageWindowWrites
  arriving: ArrivingMessages
  latestPages: LatestMessagePages

  // Answers that are being written
  text: StreamingText
  liveRows: LiveRows
  anchors: LiveRowAnchors
  plans: LivePlans

  // What sessions do and wait for
  events: SessionEvents
  stateSources: SessionStateSources
  runs: RunStatuses
  activities: LiveActivities
  snapshots: ActiveSessionSnapshots
  tasks: SessionTaskUpdates
  goals: GoalStatuses
  interactions: PendingInteractions
  questions: ProtectedQuestions
  projections: InputProjections

  // The end of it
  removal: SessionRemoval
  departures: DeviceDepartures
}

export function createSessionParts(options: SessionStoreOptions): SessionParts {
  const core = new StoreCore()
  const lifecycle = options.lifecycle ?? createSessionMessageLifecycleController()
  // Each part gets the whole before all of it is there; none uses another one while it is made.
  const parts = {} as SessionParts
  Object.assign(parts, {
    clock: options.clock ?? systemClock,
    core,
    lifecycle,
    pendingWrites: options.pendingWrites ?? createPendingWriteTracker(),
    belongings: options.belongings ?? sessionBelongings,
    lists: new SessionLists(parts),
    followUps: new SessionListFollowUps(parts),
    notices: new SessionListNotices(),
    epochs: new ListMutationEpochs(),
    directory: new DeviceDirectory(parts),
    worktrees: new WorktreePreferences(core),
    previews: new SessionPreviews(parts),
    access: new SessionAccess(parts),
    windows: new MessageWindows(core),
    coverage: new WindowCoverage(),
    deleted: new DeletedRows(),
    origins: new RowOrigins(),
    budget: new MessageBudget(parts),
    writes: new MessageWindowWrites(parts),
    arriving: new ArrivingMessages(parts),
    latestPages: new LatestMessagePages(parts),
    text: new StreamingText(parts),
    liveRows: new LiveRows(parts),
    anchors: new LiveRowAnchors(parts),
    plans: new LivePlans(),
    events: new SessionEvents(parts),
    stateSources: new SessionStateSources(parts),
    runs: new RunStatuses(parts),
    activities: new LiveActivities(parts),
    snapshots: new ActiveSessionSnapshots(parts),
    tasks: new SessionTaskUpdates(parts),
    goals: new GoalStatuses(core),
    interactions: new PendingInteractions(parts),
    questions: new ProtectedQuestions(parts),
    projections: new InputProjections(core, lifecycle),
    removal: new SessionRemoval(parts),
    departures: new DeviceDepartures(parts),
  } satisfies SessionParts)
  lifecycle.setReclaimer((sessionId) => core.batch(() => releaseSessionRuntimeState(parts, sessionId)))
  return parts
}
