/*
 * Boils the list of sessions down to the single line that the surface shows. Sessions that are not
 * active, not confirmed or without activity are left out, the most urgent of the rest gives
 * status, title, detail and link, and the counts are taken over all that remain.
 */
import type { SessionLiveActivity } from '@/sessions/store/activity/live-activities'
import type { RemoteSession } from '@/sessions/store/remote-session'

/** The most urgent comes first. */
const RANKS = { attention: 0, error: 1, completed: 1, running: 2 }
export type AgentActivityStatus = keyof typeof RANKS

/** All that the user's agents do, in one line. */
export interface AgentActivityState {
  status: AgentActivityStatus
  title: string
  detail: string
  /**
   * Ended tasks that still want attention are in count but in neither of the two below.
   */
  count: number
  runningCount: number
  attentionCount: number
  url: string
  staleDetail?: string
}

type Session = Pick<
  RemoteSession,
  'id' | 'status' | 'title' | 'cacheSeeded' | 'pendingLocalCreation' | 'deviceLinkDeviceId'
>

/**
 * Counted in code points, so a cut never splits a surrogate pair.
 */
const TITLE_CHARACTERS = 100

/** Null while no agent does anything that the user would want to know of. */
export function projectAgentActivity<Row extends Session>(
  sessions: readonly Row[],
  activityOf: (session: Row) => Pick<SessionLiveActivity, 'phase' | 'attention'> | null | undefined,
  details: Readonly<Record<AgentActivityStatus, string>>,
  linkOf: (session: Row) => string,
  staleDetail?: string,
): AgentActivityState | null {
  const shown = sessions.flatMap((session) => {
    const isConfirmed = !session.cacheSeeded && !session.pendingLocalCreation && session.deviceLinkDeviceId
    const activity = session.status === 'active' && isConfirmed ? activityOf(session) : null
    if (!activity) return []
    const status: AgentActivityStatus = activity.phase === 'needs-interaction' ? 'attention' : activity.phase
    const hasEnded = status === 'completed' || status === 'error'
    // A finished or failed task stays only while its attention flag is set; running and waiting
    // ones stay without it.
    return hasEnded && !activity.attention ? [] : [{ session, status }]
  })
  // Equal ranks keep the order of sessions, since the sort is stable.
  const [first] = [...shown].sort((a, b) => RANKS[a.status] - RANKS[b.status])
  if (!first) return null
  const countOf = (status: AgentActivityStatus) => shown.filter((one) => one.status === status).length
  return {
    status: first.status,
    title: Array.from(first.session.title ?? '')
      .slice(0, TITLE_CHARACTERS)
      .join(''),
    detail: details[first.status],
    count: shown.length,
    runningCount: countOf('running'),
    attentionCount: countOf('attention'),
    url: linkOf(first.session),
    staleDetail,
  }
}
