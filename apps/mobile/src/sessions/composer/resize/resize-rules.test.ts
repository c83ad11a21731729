/*
 * Checks the pure rules for resizing the composer with plain numbers, without rendering or
 * gestures. One table covers the height that remains after a drag, another what a finger on the
 * composer means while it moves. Each row changes only what its case needs.
 */
import { expect, it, test } from 'vitest'
import { type BodyTouch, resolveComposerBodyDrag } from './body-drag-rules'
import { computeComposerResizeBounds, settleComposerResizeDrag, shouldDismissComposerOnRelease } from './resize-rules'

const bounds = computeComposerResizeBounds(300)

// Null means that no height of its own is kept, as at the content height of 54. The first row also
// shows rounding, and the last that a height below the content is kept when the drag went up.
it.each([
  ['pulled up', { start: 100, dragged: 160.4 }, 160],
  ['pulled down, still above the text', { start: 200, dragged: 90 }, 90],
  ['pulled down to the text', { start: 200, dragged: 54 }, null],
  ['pulled up from a text that is cut off', { start: 30, dragged: 50 }, 50],
])('%s', (_, drag, left) => {
  expect(settleComposerResizeDrag({ contentHeight: 54, bounds, ...drag })).toBe(left)
})

test('letting go puts the composer away only well below a single line', () => {
  expect(shouldDismissComposerOnRelease(100, 90, bounds)).toBe(false)
  expect(shouldDismissComposerOnRelease(100, 110, bounds)).toBe(true)
})

/**
 * By itself a drag: 20 down is past the threshold of 8, and 50 ms is short of the 350 that mean
 * selecting.
 */
const touch: BodyTouch = {
  ...{ collapsed: false, startedInText: true, scrollEdge: { atTop: true, atBottom: true } },
  ...{ dx: 0, dy: 20, elapsedMs: 50 },
}
/**
 * Scrolled to its start with more below, so it can still scroll when the finger moves up.
 */
const longText = { atTop: true, atBottom: false }

it.each([
  ['not far yet', { dy: 5 }, 'pending'],
  ['after resting: it selects', { dy: 20, elapsedMs: 400 }, 'reject'],
  ['sideways', { dx: 30 }, 'reject'],
  ['down on a text that fits', {}, 'drag'],
  ['up in a text that goes on below', { dy: -20, scrollEdge: longText }, 'reject'],
  ['down from the top of a long text', { scrollEdge: longText }, 'drag'],
  ['up beside a long text', { dy: -20, scrollEdge: longText, startedInText: false }, 'drag'],
  ['up on the closed composer', { collapsed: true, dy: -20 }, 'drag'],
  ['down on the closed composer', { collapsed: true }, 'reject'],
])('a finger %s', (_, changes, answer) => {
  expect(resolveComposerBodyDrag({ ...touch, ...changes })).toBe(answer)
})
