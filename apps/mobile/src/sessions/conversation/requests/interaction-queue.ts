/*
 * Prepares what the queue of pending requests and the button for a decision show. The requests are
 * sorted once, and the active request, the visible items, the title and the hint all come from
 * that sorted list, so they agree with each other. Texts are looked up by translation keys built
 * from the kind.
 */
import type { PendingInteraction } from 'tamber-shared/records'
import { memoizedTranslation as text } from '@/i18n/presentation-localizer'
import { sortPendingInteractions } from './interaction-handling'
import { interactionKind, readRequestId } from './pending-interaction'

/**
 * A kind becomes part of a translation key, so one that is not listed here gets the fallback texts
 * instead of a key without an entry.
 */
const KNOWN_KINDS = new Set([
  'plan_review',
  'permission',
  'ask_user_question',
  'issue_confirm',
  'plugin_setup',
  'input_handoff',
])
const rowOf = (kind: string) => (KNOWN_KINDS.has(kind) ? kind : 'fallback')

export const interactionDisplayTitle = (kind: string): string => text(`interaction.kinds.${rowOf(kind)}.title`)
export const interactionKindLabel = (kind: string): string => text(`interaction.kinds.${rowOf(kind)}.label`)
export function interactionDisplayHint(kind: string, readOnly = false): string {
  if (readOnly) return text('interaction.presentation.queue.readOnlyHint')
  // A hand-off has a title and label of its own but shares the fallback hint.
  return text(`interaction.presentation.queue.hint.${kind === 'input_handoff' ? 'fallback' : rowOf(kind)}`)
}

export interface PendingInteractionQueueItem {
  /**
   * True for the first item in sorted order, whatever request the user may have opened.
   */
  active: boolean
  kind: string
  label: string
  positionLabel: string
  /**
   * Null when the request carries no readable id; the button below is then disabled.
   */
  requestId: string | null
  title: string
}
export interface PendingInteractionQueuePresentation {
  active: PendingInteraction | null
  countLabel: string
  hint: string
  items: PendingInteractionQueueItem[]
  overflowCount: number
  readOnly: boolean
  title: string
  totalCount: number
}

function positionLabel(at: number): string {
  if (at === 0) return text('interaction.panel.queuePositionCurrent')
  if (at === 1) return text('interaction.panel.queuePositionNext')
  // Positions count from 0 in the code and from 1 for the user, so the third item is shown as 3.
  return text('interaction.panel.queuePositionNth', { index: at + 1 })
}

/** What waits for the user, the next thing first. */
export function buildPendingInteractionQueuePresentation(
  pending: readonly PendingInteraction[],
  { maxVisible = 4, readOnly }: { maxVisible?: number; readOnly?: boolean } = {},
): PendingInteractionQueuePresentation {
  // Sorting has to come before the cut below, or an urgent request late in the input could vanish
  // into the overflow.
  const sorted = sortPendingInteractions(pending)
  const totalCount = sorted.length
  // At least one item stays visible in a queue that is not empty, even if maxVisible is 0 or
  // negative.
  const items = sorted.slice(0, Math.max(1, maxVisible)).map((item, at) => {
    const kind = interactionKind(item)
    return {
      ...{ active: at === 0, kind, label: interactionKindLabel(kind), positionLabel: positionLabel(at) },
      ...{ requestId: readRequestId(item), title: interactionDisplayTitle(kind) },
    }
  })
  // Null for an empty queue. The title then says that nothing waits, the hint is the fallback one,
  // and the count label still names the first position.
  const active = sorted[0] ?? null
  return {
    active,
    countLabel: totalCount > 1 ? text('interaction.presentation.queue.count', { count: totalCount }) : positionLabel(0),
    hint: interactionDisplayHint(active ? interactionKind(active) : 'fallback', readOnly === true),
    items,
    overflowCount: totalCount - items.length,
    readOnly: readOnly === true,
    title: items[0]?.title ?? text('interaction.presentation.queue.empty'),
    totalCount,
  }
}

export interface InteractionResolveAction {
  label: string
  readOnlyReason?: string | null
  requestId?: string | null
  busy?: boolean
  busyLabel?: string
  invalidReason?: string | null
  /** The first press of a risky decision was made. */
  armed?: boolean
  confirmLabel?: string
}

/** The button that sends a decision; when it is disabled, also why. */
export function buildInteractionResolveActionPresentation(action: InteractionResolveAction): {
  disabled: boolean
  disabledReason: string | null
  label: string
} {
  const { label, readOnlyReason, requestId, busy, busyLabel, invalidReason, armed, confirmLabel } = action
  const disabled = (disabledReason: string, shown = label) => ({ disabled: true, disabledReason, label: shown })
  // The order of these checks picks the reason that the user reads: a button that is both busy and
  // invalid shows that it is submitting. An empty reason counts as none.
  if (readOnlyReason) return disabled(readOnlyReason)
  if (!requestId) return disabled(text('interaction.panel.missingRequestId'))
  if (busy)
    return disabled(
      text('interaction.panel.submittingHint'),
      busyLabel || text('interaction.presentation.action.submitting'),
    )
  if (invalidReason) return disabled(invalidReason)
  // An armed button keeps its plain label when no confirmLabel is given.
  return { disabled: false, disabledReason: null, label: (armed && confirmLabel) || label }
}
