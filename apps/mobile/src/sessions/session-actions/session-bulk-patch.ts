import type { SessionPatch } from 'tamber-shared/records'

/** What an action on one or many sessions writes to each. */
export function mobileSessionBulkPatch(action: string, now: number = Date.now()): SessionPatch {
  switch (action) {
    case 'archive':
      return { status: 'archived', pinnedAt: null }
    case 'restore':
      return { status: 'active' }
    case 'pin':
      return { pinnedAt: new Date(now).toISOString() }
    case 'unpin':
      return { pinnedAt: null }
    default:
      return { status: 'deleted' }
  }
}
