/*
 * Plays pointer events on two nested bands and compares the log of callbacks. The handlers of both
 * bands write into `calls`, so a test sees who answered and in what order. Each drag starts at 5,
 * inside the band from 0 to 20.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { createPortal } from 'react-dom'
import { Text } from 'react-native'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DragBand } from './drag-band'
import { holdScroll } from './hold-scroll'

const band = { left: 0, width: 20 }
const calls: string[] = []
const touchesOf = (name: string) => ({
  band,
  onBegin: () => calls.push(`${name} begins`),
  onMove: (dx: number) => calls.push(`${name} moves ${dx}`),
  onEnd: (dx: number) => calls.push(`${name} ends ${dx}`),
})
const bands = (enabled = true) => (
  <DragBand {...touchesOf('outer')} enabled={enabled}>
    <DragBand {...touchesOf('inner')} enabled={enabled}>
      <Text>content</Text>
    </DragBand>
    {createPortal(<Text>dialog</Text>, document.body)}
  </DragBand>
)
/**
 * A move with `buttons` 0 counts as let go, so 1 keeps the finger down; the fixed id ties all
 * events to one touch.
 */
const finger = (name: 'Down' | 'Move' | 'Up' | 'Cancel', clientX: number, on = 'content') =>
  fireEvent[`pointer${name}`](screen.getByText(on), { pointerId: 7, isPrimary: true, buttons: 1, clientX, clientY: 0 })

beforeEach(() => {
  // Empties the array in place, since the handlers hold on to this very one.
  calls.length = 0
  vi.spyOn(Element.prototype, 'setPointerCapture').mockReturnValue()
})

afterEach(cleanup)

test('of two bands in each other, the inner one has the whole drag', () => {
  render(bands())
  finger('Down', 5)
  // 10 is within the slop of 8; 20 begins the drag and becomes its origin, so 30 reports 10 and 32
  // ends with 12.
  for (const x of [10, 20, 30]) finger('Move', x)
  finger('Up', 32)
  expect(calls).toEqual(['inner begins', 'inner moves 10', 'inner ends 12'])
})

test.each([
  ['the browser takes the finger', () => finger('Cancel', 30)],
  ['the band goes away', (rerender: (ui: React.ReactNode) => void) => rerender(bands(false))],
])('a drag leads back when %s', (_, interrupt) => {
  const { rerender } = render(bands())
  finger('Down', 5)
  finger('Move', 20)
  interrupt(rerender)
  finger('Move', 40)
  finger('Up', 40)
  expect(calls).toEqual(['inner begins', 'inner ends 0'])
})

// React bubbles events from the portal to the outer band, though the dialog lies in the body.
test('a dialog opened from inside keeps its drags, and so does a row that is being carried', () => {
  render(bands())
  finger('Down', 5, 'dialog')
  finger('Move', 40, 'dialog')
  const release = holdScroll()
  finger('Down', 5)
  finger('Move', 40)
  release()
  expect(calls).toEqual([])
})
