/*
 * Turns a successfully read pull request status into an ordered list of short items, each a tone
 * and a translation key: first the checks, then the review threads, then one word for the state or
 * the merge. It keeps no state; the caller translates and draws.
 */
import type { PrStatus } from './pr-status'

export interface PrStatusItem {
  tone: 'good' | 'bad' | 'wait' | 'neutral'
  /** Its text stands under "plugins.prStatus". */
  key: string
  count?: number
}
type KnownStatus = Extract<PrStatus, { ok: true }>

/**
 * A state found here wins over the review decision. Any other, such as BLOCKED, falls through to
 * DECISIONS and then to mergeWaiting, with the tone "wait".
 */
const MERGE_STATES: Record<string, [PrStatusItem['tone'], string]> = {
  DIRTY: ['bad', 'mergeConflict'],
  BEHIND: ['wait', 'mergeBehind'],
  CLEAN: ['good', 'mergeReady'],
}
const DECISIONS: Record<string, string> = { CHANGES_REQUESTED: 'mergeChanges', REVIEW_REQUIRED: 'mergeApproval' }

/** What there is to say of a pull request, each in a word or two. */
export function prStatusItemKeys({ checks, unresolvedCount, ...pr }: KnownStatus): PrStatusItem[] {
  const items: PrStatusItem[] = []
  // A count of zero adds no item: failed 0, pending 2, passed 5 and skipped 0 give checksPending 2
  // and checksPassed 5.
  const count = (tone: PrStatusItem['tone'], key: string, number: number) =>
    number > 0 && items.push({ tone, key, count: number })
  if (checks && checks.total > 0) {
    count('bad', 'checksFailed', checks.failed)
    count('wait', 'checksPending', checks.pending)
    count('good', 'checksPassed', checks.passed)
    count('neutral', 'checksSkipped', checks.skipped)
  }
  // Zero open threads is good news, but null or undefined only reaches count as 0 and adds
  // nothing, so unknown is not shown as none.
  if (unresolvedCount === 0) items.push({ tone: 'good', key: 'threadsNone' })
  else count('wait', 'threadsOpen', unresolvedCount ?? 0)
  if (pr.status !== 'open') items.push({ tone: pr.status === 'merged' ? 'good' : 'wait', key: pr.status })
  else if (pr.mergeState !== undefined || pr.reviewDecision !== undefined) {
    const [tone, key] = MERGE_STATES[pr.mergeState ?? ''] ?? [
      'wait',
      DECISIONS[pr.reviewDecision ?? ''] ?? 'mergeWaiting',
    ]
    items.push({ tone, key })
  }
  return items
}
