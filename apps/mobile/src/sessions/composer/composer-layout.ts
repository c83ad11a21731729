/*
 * Pure calculations that turn screen measures and session state into what the composer may occupy
 * and permit. The size builders replace unusable screen measures with fallbacks, then choose from
 * fixed thresholds. The operation builder tests obstacles in order and returns at the first that
 * applies, so the order of its checks is its priority.
 */
import { i18n } from '@/i18n/i18n'

interface ComposerSurroundings {
  screenHeight: number
  keyboardHeight: number
}

const FALLBACK_WIDTH = 390
const FALLBACK_HEIGHT = 812
const SHORT_SCREEN = 520
/**
 * The upper limit is rounded too, as callers pass fractions of the height: 812 * 0.88 is 714.56,
 * which gives 715 and keeps the result whole.
 */
const between = (value: number, least: number, most: number) =>
  Math.min(Math.max(Math.round(value), least), Math.round(most))

/** How much of the screen the composer, the lists above it and sheets may take, beside the keyboard. */
export function buildSessionNativeShellLayout({ screenHeight, keyboardHeight }: ComposerSurroundings) {
  const height = Number.isFinite(screenHeight) && screenHeight > 0 ? screenHeight : FALLBACK_HEIGHT
  const isShort = height < SHORT_SCREEN
  // A keyboard counts for at most 62% of the height, and a negative one as none.
  const keyboard = Math.min(Math.max(0, keyboardHeight), Math.round(height * 0.62))
  // The floor of 320 keeps the shares below from shrinking further on small screens.
  const left = Math.max(320, height - keyboard)
  // Small bars under 80 do not count as a keyboard. On 812 with 300, 512 is left, below 584.64, so
  // the composer gets 512 * 0.42, rounded to 215.
  const isCramped = keyboard >= 80 && left < height * 0.72
  const base = isCramped ? left : height
  const pick = (short: number, tall: number) => (isShort ? short : tall)
  return {
    composerMaxHeight: isCramped
      ? between(base * 0.42, pick(112, 156), pick(188, 264))
      : between(base * pick(0.3, 0.36), pick(118, 196), pick(184, 360)),
    paletteMaxHeight: isCramped
      ? between(base * 0.28, pick(96, 112), pick(180, 260))
      : between(base * 0.32, pick(118, 160), pick(180, 260)),
    sheetMaxHeight: isCramped
      ? between(base * 0.74, pick(220, 280), height * pick(0.84, 0.88))
      : between(base * 0.88, pick(240, 360), height * pick(0.84, 0.88)),
  }
}

/** The sizes of what is touched around the composer. */
export function buildComposerTouchLayout({ screenWidth }: { screenWidth: number }) {
  const width = Number.isFinite(screenWidth) && screenWidth > 0 ? screenWidth : FALLBACK_WIDTH
  // A width of 385 is stacked but not compact.
  const compact = width < 380
  const stacked = width < 390
  return {
    compact,
    attachmentActionMinWidth: compact ? 0 : 92,
    attachmentAddButtonMinWidth: stacked ? 0 : 64,
    attachmentPathGap: stacked ? 4 : 8,
    attachmentQuickActionGap: compact ? 4 : 8,
    composerPaddingHorizontal: compact ? 12 : 16,
    stackAttachmentPathRow: stacked,
    statusNumberOfLines: compact ? 2 : 1,
  }
}

interface OperationInput {
  /** False until the phone knows the session. */
  hasCurrentSession: boolean
  /** Worded by the caller; an empty text is no reason. */
  remoteUnavailableReason: string | null
  hasActivePendingInteraction: boolean
  /** Only `false` lets people write beside a request. */
  pendingInteractionBlocksComposer?: boolean
  readOnlyReason: string | null
}

/** Whether people can write to a session, why not, and what stands in the composer's place. */
export function buildSessionOperationLayout(input: OperationInput) {
  const { hasActivePendingInteraction, remoteUnavailableReason, readOnlyReason } = input
  const placement = hasActivePendingInteraction ? ('above-composer' as const) : ('none' as const)
  // Spread first in each closed result, so a later key can override it, as the pending request
  // does with `showPendingInteraction`.
  const closed = { canUseComposer: false, showPendingInteraction: false, showQueue: false } as const
  const besides = { pendingInteractionPlacement: placement, showPendingInteraction: hasActivePendingInteraction }
  const reason = (name: string) => i18n.t(`session.presentation.composer.operation.${name}`)
  // Comes first, since the other fields say little about a session not yet known.
  if (!input.hasCurrentSession)
    return {
      ...{
        ...closed,
        composerDisabledReason: reason('sessionSyncing'),
        composerDisabledReasonSource: 'session-syncing',
      },
      ...{ composerSlot: 'missing-session', messageHistoryMode: 'hidden', pendingInteractionPlacement: 'none' },
    } as const
  // Outranks a waiting request, which is hidden here. The slot stays `editable` though writing is
  // barred.
  if (remoteUnavailableReason)
    return {
      ...{
        ...closed,
        composerDisabledReason: remoteUnavailableReason,
        composerDisabledReasonSource: 'caller-provided',
      },
      ...{ composerSlot: 'editable', messageHistoryMode: 'visible', pendingInteractionPlacement: 'none' },
    } as const
  // Leaving the flag out blocks, because only an explicit `false` passes.
  if (hasActivePendingInteraction && input.pendingInteractionBlocksComposer !== false)
    return {
      ...{ ...closed, showPendingInteraction: true, composerDisabledReason: reason('pendingInteraction') },
      ...{ composerDisabledReasonSource: 'pending-interaction', composerSlot: 'pending-interaction' },
      ...{ messageHistoryMode: 'visible', pendingInteractionPlacement: 'composer' },
    } as const
  // A request that gets this far does not block, so it is placed above the composer. `||` turns an
  // empty reason into null, matching the truthiness tests beside it.
  return {
    ...{ ...besides, canUseComposer: !readOnlyReason, showQueue: true, messageHistoryMode: 'visible' },
    composerDisabledReason: readOnlyReason || null,
    composerDisabledReasonSource: readOnlyReason ? 'caller-provided' : null,
    composerSlot: readOnlyReason ? 'read-only' : 'editable',
  } as const
}
