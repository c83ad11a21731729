/*
 * Pins the three layout builders with tables of inputs and results. The rows sit on the borders
 * between cases, where a changed threshold or a reordered check would show first.
 */
import { expect, it } from 'vitest'
import { buildComposerTouchLayout, buildSessionNativeShellLayout, buildSessionOperationLayout } from './composer-layout'

/**
 * Nothing stands in the way here; each row overrides only what it is about.
 */
const open = {
  hasCurrentSession: true,
  remoteUnavailableReason: null,
  hasActivePendingInteraction: false,
  readOnlyReason: null,
}
const gone = { remoteUnavailableReason: 'gone' }
const asked = { hasActivePendingInteraction: true }

// The first two rows set several obstacles at once, which fixes their order: missing session, then
// unreachable computer, then request.
it.each([
  ['a session that is not here yet', { ...gone, ...asked, hasCurrentSession: false }, 'missing-session', false, 'none'],
  ['a computer out of reach, whatever waits there', { ...gone, ...asked }, 'editable', false, 'none'],
  ['a request that comes first', asked, 'pending-interaction', false, 'composer'],
  [
    'a request beside the field',
    { ...asked, pendingInteractionBlocksComposer: false },
    'editable',
    true,
    'above-composer',
  ],
  ['a session that can only be read', { readOnlyReason: 'old' }, 'read-only', false, 'none'],
  ['empty reasons', { remoteUnavailableReason: '', readOnlyReason: '' }, 'editable', true, 'none'],
])('writing with %s', (_, input, composerSlot, canUseComposer, pendingInteractionPlacement) => {
  const layout = buildSessionOperationLayout({ ...open, ...input })
  expect(layout).toMatchObject({ composerSlot, canUseComposer, pendingInteractionPlacement })
  expect(layout.composerDisabledReason === null).toBe(canUseComposer)
})

// A keyboard of 700 is cut to 503, and the 309 left is raised to 320, where all three heights meet
// their lower limits. One of 60 changes nothing.
it.each([
  [812, 0, 292, 260, 715],
  [812, 300, 215, 143, 379],
  [812, 700, 156, 112, 280],
  [812, 60, 292, 260, 715],
  [Number.NaN, 0, 292, 260, 715],
])('on a screen of %d with a keyboard of %d', (screenHeight, keyboardHeight, ...heights) => {
  const layout = buildSessionNativeShellLayout({ screenHeight, keyboardHeight })
  expect([layout.composerMaxHeight, layout.paletteMaxHeight, layout.sheetMaxHeight]).toEqual(heights)
})

// 385 lies between the two thresholds, and 0 falls back to 390.
it.each([
  [379, true, true],
  [385, false, true],
  [390, false, false],
  [0, false, false],
])('what is touched on a screen %d wide', (screenWidth, compact, stackAttachmentPathRow) => {
  expect(buildComposerTouchLayout({ screenWidth })).toMatchObject({ compact, stackAttachmentPathRow })
})
