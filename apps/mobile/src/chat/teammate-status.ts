/** What the dot on a teammate's picture says; the first of these that holds. */
export type TeammateStatus = 'awaiting' | 'error' | 'running' | 'done' | 'unread' | 'idle'

export interface TeammateStatusInput {
  online?: boolean | null
  /** Its computer may be off without anybody missing it. */
  quietOffline?: boolean
  waiting?: boolean
  failed?: boolean
  working?: boolean
  unread?: boolean
  activities?: readonly ({ phase: string } | null | undefined)[]
}

export function resolveTeammateStatus(input: TeammateStatusInput): TeammateStatus {
  const { online, quietOffline, waiting, failed, working, unread, activities = [] } = input
  const is = (phase: string) => activities.some((activity) => activity?.phase === phase)
  if (online !== false) {
    if (waiting || is('needs-interaction')) return 'awaiting'
    if (failed || is('error')) return 'error'
    if (working || is('running')) return 'running'
  } else if (!quietOffline) return 'error'
  if (!unread) return 'idle'
  return is('completed') ? 'done' : 'unread'
}

export const TEAMMATE_AVATAR = { strip: 36, stripTarget: 48, row: 44, dot: 10, border: 2, gap: 8 }
