/*
 * Drives ConversationDrawer by hand, calling handleClosed where a screen would report the end of
 * the slide, and checks the thresholds that decide how a drag ends.
 */
import { expect, test } from 'vitest'
import { ConversationDrawer } from './conversation-drawer'
import { dragCloses, pullOpens } from './drawer-drags'

function floatingDrawer() {
  const drawer = new ConversationDrawer()
  drawer.allowed = { enabled: true, persistent: false }
  return drawer
}

test('closes before it goes where the user chose, once', () => {
  const drawer = floatingDrawer()
  const went: string[] = []
  drawer.open()
  drawer.noteShown()
  drawer.queueNavigation(() => went.push('first'))
  // Dropped: the first choice is already pending and has started the close.
  drawer.queueNavigation(() => went.push('second'))
  expect(drawer.open()).toBe(false)
  expect(drawer.state.get()).toMatchObject({ open: false, mounted: true })
  expect(went).toEqual([])
  drawer.handleClosed()
  // The first call cleared the pending choice, so a repeated report does not navigate again.
  drawer.handleClosed()
  expect(went).toEqual(['first'])
  expect(drawer.open()).toBe(true)
})

test('beside the conversation a choice takes effect at once', () => {
  const drawer = floatingDrawer()
  drawer.allowed.persistent = true
  const went: string[] = []
  drawer.queueNavigation(() => went.push('first'))
  drawer.queueNavigation(() => went.push('second'))
  expect(went).toEqual(['first', 'second'])
  expect(drawer.open()).toBe(false)
})

test('a pull given up leaves in sight only what was seen', () => {
  const drawer = floatingDrawer()
  drawer.open(true)
  // Never noted as shown, so it resets at once instead of waiting for a slide out.
  drawer.cancelPull()
  expect(drawer.settlePull(false)).toBe(false)
  expect(drawer.state.get()).toEqual({ open: false, mounted: false, pulling: false })

  drawer.open(true)
  drawer.noteShown()
  // Seen before, so it stays mounted until handleClosed.
  drawer.cancelPull()
  drawer.settlePull(false)
  expect(drawer.state.get()).toEqual({ open: false, mounted: true, pulling: false })
  drawer.handleClosed()
  expect(drawer.state.get().mounted).toBe(false)
})

test('distance or speed decide where a drag ends', () => {
  // 105 of 300 is exactly the fraction 0.35, and the comparison is strict; likewise -90 is exactly
  // 0.3 of 300 when closing.
  expect([105, 106].map((distance) => pullOpens(distance, 0, 300))).toEqual([false, true])
  expect(pullOpens(20, 900, 300)).toBe(true)
  expect([-90, -91].map((distance) => dragCloses(1, distance, 0, 300))).toEqual([false, true])
  expect(dragCloses(1, -20, -900, 300)).toBe(true)
})
