/*
 * Drives a real MessageList with a clock, frames and a scroll view that move only when told, and
 * checks which row the reader sees. listOnScreen holds the rows, the offset and the room above
 * them; the list reads these through the view's metrics and changes the offset through its
 * scrollTo. The fake view keeps its offset when rows are added above, so a row stays in place only
 * if the list corrects for it.
 */
import { beforeEach, expect, test } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import type { ScrollAreaHandle, ScrollHand } from '@/platform/touch/scroll-area-types'
import type { MessageRenderItem } from '../../conversation/items/render-items'
import { expandedBlocks } from '../../rich-text/markdown/expanded-blocks'
import { ManualFrames } from './manual-frames'
import { MessageList } from './message-list'

const ROW = 100
/**
 * The end is exclusive: rowsFrom(20) gives m20 to m49, thirty rows with 3000 of height, so the end
 * of the list lies at offset 2500.
 */
const rowsFrom = (first: number, last = 50) =>
  Array.from({ length: last - first }, (_, at) => ({ type: 'message', key: `m${first + at}` }) as MessageRenderItem)

/** A list on a phone that moves nothing by itself when rows come in above the screen. */
function listOnScreen({ stoppedAt = '', drawingMs = 0, focusKey = '' } = {}) {
  const clock = new ManualClock()
  const frames = new ManualFrames()
  const place = { atEnd: false, anchor: { key: stoppedAt, viewportOffset: 0 } }
  const position = { read: () => (stoppedAt ? place : undefined), write() {} }
  const list = new MessageList('c', { clock, frames, ownsAnchor: true, position })
  let rows: MessageRenderItem[] = []
  let offsetY = 0
  let start = 0
  const metrics = () => ({ contentHeight: start + rows.length * ROW, offsetY, viewportHeight: 500 })
  // The offset changes before the list hears of it, as the list takes the direction from the
  // difference with its own last metrics. The 200 ms outlast the 120 ms between checks for
  // history.
  const scroll = (to: number, hand: ScrollHand = 'rest') => {
    if (hand !== 'rest') list.handMoved(hand)
    offsetY = to
    list.scrolled(metrics())
    clock.advance(200)
    if (hand !== 'rest') list.handMoved('rest')
  }
  const view: ScrollAreaHandle = {
    metrics,
    measure: async () => null,
    scrollTo(to) {
      offsetY = Math.min(to, metrics().contentHeight - 500)
    },
  }
  // Facts go first, because the list recognises a page of history by the progressKey that they
  // carry; the new content height comes last, once the rows are known.
  const show = (next: MessageRenderItem[], room = 0) => {
    rows = next
    start = room
    list.tell({
      ...{ remoteDeviceId: 'd', bottomOverlayHeight: 0, mayPosition: true, isActive: true, focusKey },
      action: { visible: true, disabled: false },
      progressKey: rows[0]?.key ?? null,
      // This promise never settles, so the frame checks after the rows arrive have to end the
      // loading.
      onLoadEarlier: () => new Promise(() => {}),
    })
    for (const { key } of rows) list.heightChanged(key, ROW)
    list.itemsChanged(list.placesOf(rows, start))
    list.resized(metrics())
  }
  list.attach(view)
  show(rowsFrom(20))
  clock.setWallClock(clock.now() + drawingMs)
  // Two frames reveal the list and two more widen its window.
  frames.draw(4)
  const rowTop = (at: number) => start + at * ROW - offsetY
  const rowOnTop = () => rows[Math.floor(offsetY / ROW)]?.key
  const drawn = () => list.drawnRows(list.placesOf(rows, start), list.window.get()).rows.map(({ key }) => key)
  return { list, frames, scroll, show, rowTop, rowOnTop, drawn, draw: () => frames.draw(8) }
}

beforeEach(() => expandedBlocks.reset())

test('the row being read stays where it is when history comes in, also for who reads on meanwhile', () => {
  const { list, scroll, show, rowOnTop, draw } = listOnScreen()
  scroll(900, 'drag')
  expect(list.older.reading).toBe(true)
  // The reader moves on while the page is pending, so m24 becomes the new anchor. Twenty rows then
  // come in above it, and the offset has to go from 400 to 2400.
  scroll(400, 'drag')
  expect(rowOnTop()).toBe('m24')
  show(rowsFrom(0))
  draw()
  expect(rowOnTop()).toBe('m24')
})

test('the reader comes back to the same row, however long a busy phone takes to draw it', () => {
  const { rowOnTop } = listOnScreen({ stoppedAt: 'm31', drawingMs: 5_000 })
  expect(rowOnTop()).toBe('m31')
})

test('a message at the end, which cannot come to the top, is shown with those above it', () => {
  // m49 starts at 2900, but the list can scroll no further than 3000 - 500 = 2500, where m45
  // begins.
  const { frames, rowOnTop, drawn } = listOnScreen({ focusKey: 'm49' })
  expect(rowOnTop()).toBe('m45')
  expect(drawn()).toContain('m45')
  frames.draw(30)
  expect(drawn().length).toBeGreaterThan(12)
})

test('the first picture needs only the rows that fill the screen; the others come once it is seen', () => {
  const frames = new ManualFrames()
  const list = new MessageList('c', { clock: new ManualClock(), frames, screenHeight: 500 })
  const rows = rowsFrom(0)
  const places = list.placesOf(rows)
  const drawn = () => list.drawnRows(places, list.window.get()).rows.length
  expect(drawn()).toBeLessThan(8)
  list.attach({ metrics: () => metrics, measure: async () => null, scrollTo() {} })
  const metrics = { contentHeight: 5_000, offsetY: 4_500, viewportHeight: 500 }
  list.itemsChanged(places)
  list.resized(metrics)
  expect(drawn()).toBeLessThan(8)
  frames.draw(2)
  expect([list.revealed.get(), drawn() < 8]).toEqual([true, true])
  frames.draw(2)
  expect(drawn()).toBeGreaterThan(12)
})

test('a list in somebody’s hand is left to them when history comes in', () => {
  const { list, scroll, show, draw } = listOnScreen()
  scroll(900, 'drag')
  list.handMoved('drag')
  // The page arrives while the list is held, which marks the request as controlled by the user, so
  // no correction is scheduled.
  show(rowsFrom(0))
  const moves: number[] = []
  list.attach({
    metrics: () => ({ contentHeight: 5000, offsetY: 900, viewportHeight: 500 }),
    measure: async () => null,
    scrollTo: (to) => void moves.push(to),
  })
  draw()
  expect(moves).toEqual([])
})

test('work that the reader opened stays open when older work joins it', () => {
  const { list, show } = listOnScreen()
  const group = (first: number) =>
    ({
      type: 'work_group',
      key: `work-m${first}`,
      children: rowsFrom(first, 20),
      isStreaming: false,
    }) as MessageRenderItem
  show([group(10), ...rowsFrom(20)])
  for (const part of ['', ':manual', ':segment:start']) expandedBlocks.setExpanded(`work-m10${part}`, true)
  const grown = [group(5), ...rowsFrom(20)]
  // prepare compares with the rows that the list still holds, so it has to run before itemsChanged
  // takes the new ones.
  list.prepare(grown)
  expect(['', ':manual', ':segment:start'].every((part) => expandedBlocks.isExpanded(`work-m5${part}`))).toBe(true)
  expect(list.drawnKey('work-m5')).toBe('work-m10')
})

test('the way to the end tells of an answer, also above inputs that wait, but not of an input that was taken up', () => {
  const { list, scroll, show } = listOnScreen()
  const waiting = (key: string) => ({ type: 'pending_send', key }) as MessageRenderItem
  scroll(900, 'drag')
  show([...rowsFrom(20, 50), waiting('m50'), waiting('next')])
  // m50 was already there as a waiting input, so a message with the same key is not news; m51 is.
  show([...rowsFrom(20, 51), waiting('next')])
  expect(list.jump.get().hasNew).toBe(false)
  show([...rowsFrom(20, 52), waiting('next')])
  expect(list.jump.get().hasNew).toBe(true)
})

test('room for a banner above the first row moves nobody but who reads there', () => {
  const { scroll, show, rowTop } = listOnScreen()
  scroll(900, 'drag')
  for (const room of [44, 0]) {
    // With 44 of room the offset goes from 900 to 944, so row 9 stays at 44 + 900 - 944 = 0.
    show(rowsFrom(20), room)
    expect(rowTop(9)).toBe(0)
  }
  scroll(0, 'drag')
  show(rowsFrom(20), 44)
  expect(rowTop(0)).toBe(44)
})
