/*
 * Decides how urgently a task asks for the user and how recent it counts within its rank. The list
 * items are gathered into sets of ids, from which a natural rank is read; a held rank can then
 * improve on it. The hold state is advanced with the currently viewed task and changed in place.
 * Its maps are shared with the contexts built from it, so an advance or a reset also shows in a
 * context that already exists.
 */
import { LIVE_TASK_PRIORITY, liveTaskPriorityRank } from '../tasks/session-activity'
import type { RemoteSessionListItem } from '../tasks/session-list-item'

/** Which tasks ask for the user first. */
export interface HomePriorityContext {
  readonly runningSessionIds: ReadonlySet<string>
  readonly unreadSessionIds: ReadonlySet<string>
  readonly waitingSessionIds: ReadonlySet<string>
  /** The best rank that a session has had while it was looked at. */
  readonly heldPriorityRanks?: ReadonlyMap<string, number>
  /** When the user left a session that had been unread. */
  readonly recentlyViewedAtMs?: ReadonlyMap<string, number>
}

const NONE: ReadonlySet<string> = new Set()
export const EMPTY_HOME_PRIORITY_CONTEXT: HomePriorityContext = {
  runningSessionIds: NONE,
  unreadSessionIds: NONE,
  waitingSessionIds: NONE,
}

/**
 * Something that is not a string, an empty string and an unreadable date such as "soon" give 0.
 * NaN must not get out, because comparisons with it would break the sort.
 */
export const activityMsFromIso = (time: unknown): number =>
  typeof time === 'string' && time ? Date.parse(time) || 0 : 0

export function collectHomePriorityContext(
  items: readonly RemoteSessionListItem[],
  runningSessionIds: ReadonlySet<string>,
  hold: Pick<ViewedPriorityHoldState, 'heldPriorityRanks' | 'recentlyViewedAtMs'>,
): HomePriorityContext {
  const unreadSessionIds = new Set<string>()
  const waitingSessionIds = new Set<string>()
  for (const { session, liveActivity, pendingInteractionCount, scheduleInfo } of items) {
    // Without the attention flag the phase is ignored, so an error that no longer asks for
    // attention does not put the task among the waiting ones.
    const phase = liveActivity?.attention ? liveActivity.phase : null
    if (pendingInteractionCount > 0 || phase === 'needs-interaction' || phase === 'error') {
      waitingSessionIds.add(session.id)
    }
    // A task can be in both sets, for instance with an open question and an unread run. The rank
    // function chooses between them.
    if ((scheduleInfo?.unreadCount ?? 0) > 0 || phase === 'completed') unreadSessionIds.add(session.id)
  }
  const { heldPriorityRanks, recentlyViewedAtMs } = hold
  return { runningSessionIds, unreadSessionIds, waitingSessionIds, heldPriorityRanks, recentlyViewedAtMs }
}

export const naturalPriorityRankForId = (sessionId: string, context: HomePriorityContext): number =>
  liveTaskPriorityRank({
    waiting: context.waitingSessionIds.has(sessionId),
    unread: context.unreadSessionIds.has(sessionId),
    running: context.runningSessionIds.has(sessionId),
  })

/** A rank that was held gets no worse, except that work that runs always counts as running. */
const withHold = (natural: number, held: number | undefined): number =>
  natural === LIVE_TASK_PRIORITY.running || held === undefined ? natural : Math.min(natural, held)

export const sessionPriorityRank = (sessionId: string, context: HomePriorityContext): number =>
  withHold(naturalPriorityRankForId(sessionId, context), context.heldPriorityRanks?.get(sessionId))

/** Among the tasks at rest, one just looked at counts as recent. */
export function sessionPriorityRecencyMs(sessionId: string, activityMs: number, context: HomePriorityContext): number {
  // The natural rank is checked, not the held one. With activity at 1000 and a visit that ended at
  // 5000, a resting task counts as 5000, a running one as 1000.
  if (naturalPriorityRankForId(sessionId, context) !== LIVE_TASK_PRIORITY.rest) return activityMs
  return Math.max(activityMs, context.recentlyViewedAtMs?.get(sessionId) ?? 0)
}

/** Keeps the viewed task where it stands: it would jump away under the finger as soon as it is read. */
export interface ViewedPriorityHoldState {
  prevViewedId: string | null
  heldPriorityRanks: Map<string, number>
  recentlyViewedAtMs: Map<string, number>
}
export const createViewedPriorityHoldState = (): ViewedPriorityHoldState => ({
  prevViewedId: null,
  heldPriorityRanks: new Map(),
  recentlyViewedAtMs: new Map(),
})
/**
 * The one state shared by the whole home. It is never replaced, just changed, so references to it
 * stay valid after a reset.
 */
export const homeViewedPriorityHold = createViewedPriorityHoldState()

export function holdViewedPriorityRank(
  { heldPriorityRanks }: ViewedPriorityHoldState,
  sessionId: string,
  context: HomePriorityContext,
): void {
  // Repeated calls can only improve the stored rank, except during a run: running overwrites it,
  // and what was held before is forgotten.
  const natural = naturalPriorityRankForId(sessionId, context)
  heldPriorityRanks.set(sessionId, withHold(natural, heldPriorityRanks.get(sessionId)))
}

export function advanceViewedPriorityHold(
  state: ViewedPriorityHoldState,
  viewedId: string | null,
  context: HomePriorityContext,
  now: number,
): ViewedPriorityHoldState {
  const { prevViewedId, heldPriorityRanks, recentlyViewedAtMs } = state
  // The task that was left is released before the new one is held. Staying on the same task skips
  // this, so its hold lives on.
  if (prevViewedId && prevViewedId !== viewedId) {
    // The held rank must be read before it is deleted. By now the task is usually read, so the
    // hold is what still tells that it had been unread.
    if (heldPriorityRanks.get(prevViewedId) === LIVE_TASK_PRIORITY.unread) recentlyViewedAtMs.set(prevViewedId, now)
    heldPriorityRanks.delete(prevViewedId)
  }
  // This runs on repeated calls for the same task too, so a better rank that arrives during the
  // visit is taken up.
  if (viewedId) holdViewedPriorityRank(state, viewedId, context)
  state.prevViewedId = viewedId
  return state
}

export function resetHomeViewedPriorityHold(): void {
  homeViewedPriorityHold.prevViewedId = null
  homeViewedPriorityHold.heldPriorityRanks.clear()
  homeViewedPriorityHold.recentlyViewedAtMs.clear()
}
