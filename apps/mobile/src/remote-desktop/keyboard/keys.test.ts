/*
 * Checks two things the keyboard rests on: which key events a sequence of touches produces, and
 * where the keys lie. The first part plays short scripts of touches against a new RemoteKeyInput
 * and compares the events as text; the second compares computed rectangles with worked numbers.
 */
import { expect, test } from 'vitest'
import { type KeyEvent, RemoteKeyInput } from './key-input'
import { keyAt, keyboardRows, keyRects } from './key-rows'

/**
 * One event becomes a sign and a code: KeyA going down is "+KeyA", coming up "-KeyA".
 */
const written = (events: KeyEvent[]) => events.map(({ code, down }) => `${down ? '+' : '-'}${code}`).join(' ')

/** "A" touches a key, "a" leaves it, one finger per key; "x" is a touch taken away. */
function play(steps: string): string {
  // A new input for each script, so no latch carries over from one case to the next.
  const input = new RemoteKeyInput()
  const fingers = ['ShiftLeft', 'ControlLeft', 'KeyA', 'KeyB', 'Fn', 'CapsLock', 'Digit1', 'KeyC', 'Backspace']
  return steps
    .split(' ')
    .map((step) => {
      // The finger's number is the key's place in the list, so the press and the release of one
      // key belong to the same finger. A key missing from the list would share -1 with others.
      const finger = fingers.indexOf(step.slice(1))
      if (step === 'suspend') return written(input.suspend())
      if (step === 'resync') return written(input.resync())
      return written(step[0] === '+' ? input.press(finger, step.slice(1)) : input.release(finger, step[0] === 'x'))
    })
    .filter(Boolean)
    .join(' ')
}

// Each case has a name, the touches and the events expected. A modifier is not sent when touched
// but with the key that follows, which is why a cancelled Shift leaves no trace. In the last case
// suspend lifts KeyC and ControlLeft, resync puts down ControlLeft alone, and the later release of
// KeyC sends nothing.
test.each([
  [
    'a tapped modifier waits for one key',
    '+ShiftLeft -ShiftLeft +KeyA -KeyA +KeyB -KeyB',
    '+ShiftLeft +KeyA -KeyA -ShiftLeft +KeyB -KeyB',
  ],
  [
    'tapped twice it stays, a third tap ends it',
    '+ControlLeft -ControlLeft +ControlLeft -ControlLeft +KeyA -KeyA +KeyB -KeyB +ControlLeft -ControlLeft +KeyC -KeyC',
    '+ControlLeft +KeyA -KeyA -ControlLeft +ControlLeft +KeyB -KeyB -ControlLeft +KeyC -KeyC',
  ],
  [
    'held it serves every key and leaves nothing behind',
    '+ShiftLeft +KeyA -KeyA +KeyB -KeyB -ShiftLeft +KeyC -KeyC',
    '+ShiftLeft +KeyA -KeyA +KeyB -KeyB -ShiftLeft +KeyC -KeyC',
  ],
  [
    'a key does not inherit what belonged to another',
    '+ShiftLeft +KeyA -ShiftLeft +KeyB',
    '+ShiftLeft +KeyA -ShiftLeft +KeyB',
  ],
  ['a touch taken away latches nothing', '+ShiftLeft xShiftLeft +KeyA', '+KeyA'],
  [
    'caps lock shifts letters alone',
    '+CapsLock -CapsLock +Digit1 -Digit1 +KeyA -KeyA',
    '+Digit1 -Digit1 +ShiftLeft +KeyA -KeyA -ShiftLeft',
  ],
  ['with caps lock, Shift makes a letter small', '+CapsLock -CapsLock +ShiftLeft -ShiftLeft +KeyA', '+KeyA'],
  ['Fn changes the key and is never sent', '+Fn -Fn +Backspace -Backspace +Digit1', '+Delete -Delete +Digit1'],
  [
    'something else types in between',
    '+ControlLeft +KeyC suspend resync -KeyC -ControlLeft',
    '+ControlLeft +KeyC -KeyC -ControlLeft +ControlLeft -ControlLeft',
  ],
])('%s', (_, steps, sent) => expect(play(steps)).toBe(sent))

test('every row fills the width, the arrows share a place, and a touch between keys hits the nearer one', () => {
  // Below the strip the rows are 50 high with gaps of 5, so they begin 55 apart, and the last ends
  // at 262 + 50 = 312.
  const rects = keyRects(keyboardRows('linux', [{ id: 'Escape', code: 'Escape', weight: 1 }]), 600, 312)
  const of = (id: string) => rects.find((rect) => rect.id === id)
  expect([0, 42, 97, 152, 207, 262].every((y) => rects.some((rect) => Math.abs(rect.y - y) < 1e-9))).toBe(true)
  // Two arrows of 23.75 and a gap of 2.5 between them fill one row's height of 50.
  expect(of('ArrowUp')).toMatchObject({ y: 262, height: 23.75 })
  expect(of('ArrowDown')).toMatchObject({ y: 288.25, height: 23.75, x: of('ArrowUp')?.x })
  // Ten keys and nine gaps of 5 in a width of 400 make keys of 35.5. The first ends at 35.5 and
  // the second begins at 40.5, so the middle is 38, and a touch exactly there goes to the first.
  const row = keyRects([Array.from({ length: 10 }, (_, id) => ({ id: String(id), weight: 1 }))], 400, 100, false)
  expect([row[1]?.x, keyAt(row, 38, 9)?.id, keyAt(row, 38.1, 9)?.id]).toEqual([40.5, '0', '1'])
  // Gaps alone could use up an area this small; sizes must then stop at zero instead of turning
  // negative.
  expect(
    keyRects(keyboardRows('darwin', [], true), 10, 10).every(({ width, height }) => width >= 0 && height >= 0),
  ).toBe(true)
})
