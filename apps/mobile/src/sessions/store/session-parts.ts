/*
 * Builds the parts of a session store and ties them together through one shared object. Most parts
 * receive that object and look up their neighbours on it when a method runs, which lets them refer
 * to each other in circles. Core and the lifecycle are made first, because some parts take them
 * directly. The last step gives the lifecycle its way to release a session, once the parts are in
 * place.
 */
import { type Clock, systemClock } from '@/lib/clock'
import { ActiveSessionSnapshots } from './activity/active-session-snapshots'
import { GoalStatuses } from './activity/goal-statuses'
import { LiveActivities } from './activity/live-activities'
import { LivePlans } from './activity/live-plans'
import { RunStatuses } from './activity/run-status'
import { SessionEvents } from './activity/session-events'
import { SessionTaskUpdates } from './activity/session-task-updates'
import { DeviceDepartures } from './lists/device-departures'
import { DeviceDirectory } from './lists/device-directory'
import { ListMutationEpochs } from './lists/list-mutation-epochs'
import { SessionListFollowUps } from './lists/session-list-followups'
import { SessionListNotices } from './lists/session-list-notices'
import { SessionLists } from './lists/session-lists'
import { createPendingWriteTracker, type PendingWriteTracker } from './lists/session-meta-writes'
import { SessionPreviews } from './lists/session-previews'
import { SessionRemoval } from './lists/session-removal'
import { WorktreePreferences } from './lists/worktree-preferences'
import { ArrivingMessages } from './messages/arriving-messages'
import { DeletedRows } from './messages/deleted-rows'
import { LatestMessagePages } from './messages/latest-message-page'
import { LiveRowAnchors } from './messages/live-row-anchors'
import { LiveRows } from './messages/live-rows'
import { MessageBudget } from './messages/message-budget'
import { MessageWindowWrites } from './messages/message-window-writes'
import { MessageWindows } from './messages/message-windows'
import { RowOrigins } from './messages/row-origins'
import {
  createSessionMessageLifecycleController,
  type SessionMessageLifecycle,
} from './messages/session-message-lifecycle'
import { StreamingText } from './messages/streaming-text'
import { WindowCoverage } from './messages/window-coverage'
import { InputProjections } from './requests/input-projections'
import { PendingInteractions } from './requests/pending-interactions'
import { ProtectedQuestions } from './requests/protected-questions'
import { SessionAccess } from './session-access'
import { type SessionBelongings, sessionBelongings } from './session-belongings'
import { releaseSessionRuntimeState } from './session-release'
import { SessionStateSources } from './session-state-sources'
import { StoreCore } from './store-core'

/**
 * Whatever is left out gets a default. The clock and the belongings then are module-wide objects,
 * shared by stores that are made without their own, while the lifecycle and the tracker of pending
 * writes are made anew for each store.
 */
export interface SessionStoreOptions {
  clock?: Clock
  lifecycle?: SessionMessageLifecycle
  pendingWrites?: PendingWriteTracker
  belongings?: SessionBelongings
}

/** The store's parts, each with one kind of thing; every one names those that it talks to. */
export interface SessionParts {
  /**
   * Passed in rather than read globally, so a caller can supply its own time.
   */
  clock: Clock
  core: StoreCore
  /**
   * One instance for the whole store: access captures and checks authorities on it, questions
   * retry a reclaim through it, and the input projections are handed it directly. A second
   * instance would not know what the first had let in.
   */
  lifecycle: SessionMessageLifecycle
  pendingWrites: PendingWriteTracker
  /**
   * By default the very object that provideSessionBelongings() writes into, so a feature that
   * hands in its part after the store was made still reaches it. Copying the object here would
   * break that.
   */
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
  /**
   * Access asks it before a background read may be written for a session that nobody has entered.
   */
  stateSources: SessionStateSources
  runs: RunStatuses
  activities: LiveActivities
  snapshots: ActiveSessionSnapshots
  tasks: SessionTaskUpdates
  goals: GoalStatuses
  /**
   * Holds the raw list. Questions withdraw from it when an answer was taken, and merge it with
   * their own for the screens.
   */
  interactions: PendingInteractions
  /**
   * A held question protects its session even when the raw list is empty, so access looks at both.
   */
  questions: ProtectedQuestions
  projections: InputProjections

  // The end of it
  removal: SessionRemoval
  departures: DeviceDepartures
}

/**
 * Call it once per store: a second call makes separate parts, and with the same lifecycle passed
 * in it would also set that lifecycle's reclaimer again, for the newer parts.
 */
export function createSessionParts(options: SessionStoreOptions): SessionParts {
  // Kept in a local because parts.core is still undefined while the constructors below run.
  const core = new StoreCore()
  const lifecycle = options.lifecycle ?? createSessionMessageLifecycleController()
  // Each part gets the whole before all of it is there; none uses another one while it is made.
  const parts = {} as SessionParts
  // The whole literal is evaluated before anything is copied, so even a part further down finds
  // the shared object empty in its constructor. A constructor may store the reference but must not
  // take a neighbour out of it. The satisfies check makes the compiler report a part that was left
  // out, which the cast above would hide.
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
  // Set after the parts are filled in, since the release works on them. It runs within one
  // core.batch, and its result goes back to the lifecycle.
  lifecycle.setReclaimer((sessionId) => core.batch(() => releaseSessionRuntimeState(parts, sessionId)))
  return parts
}
