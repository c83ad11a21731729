/*
 * Checks what `CompanionMoves` keeps on the disk and what it reports when answers get lost or the
 * app is killed. A fake phone holds the disk and a clock moved by hand. A second `start()` on the
 * same phone stands for a restart: the disk survives, the memory of moves in hand does not.
 */
import { expect, test } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { type CompanionMove, CompanionMoves, type FoundHome, readMoves } from './companion-moves'

/**
 * Seven minutes, far beyond the 95 seconds these tests advance, so the time allowed for looking
 * decides when a companion counts as having stayed.
 */
const HAND_OVER_MS = 420_000
const hasMoved = () => true
const lost = () => Promise.reject(new Error('connection lost'))

function phone() {
  const disk: string[] = []
  const clock = new ManualClock()
  // Moves pass through JSON and `readMoves` as after a real restart, so a field that the reader
  // drops is lost here too.
  const kept = {
    read: async () => (disk[0] ? readMoves(JSON.parse(disk[0])) : null),
    keep: async (moves: unknown) => void disk.splice(0, 1, JSON.stringify(moves)),
    forget: async () => void disk.splice(0),
  }
  const move = (limitMs = HAND_OVER_MS): CompanionMove => ({
    ...{ id: 'move', botId: 'moss', name: 'Moss', sentAt: clock.now(), limitMs },
    conversationId: 'talk',
    ...{ from: { deviceId: 'desk', name: 'Desk' }, to: { deviceId: 'attic', name: 'Attic' } },
  })
  // State of the first move on the disk: 'arriving', 'open', or undefined when none is left.
  const left = () =>
    readMoves(JSON.parse(disk[0] ?? '[]')).map(({ isArriving }) => (isArriving ? 'arriving' : 'open'))[0]
  return { clock, disk, left, move, start: () => new CompanionMoves(kept, clock) }
}

test('a request is on the disk before it goes out, and gone once it is answered', async () => {
  const { disk, move, start } = phone()
  const send = async (onSent: () => void) => {
    // Runs before `onSent`, which proves that the move was written first.
    expect(disk.join()).toContain('"move"')
    onSent()
    return 'refused'
  }
  const request = { send, readHome: async () => 'desk', hasMoved: () => false }
  expect(await start().carryOut(move(), request)).toEqual({ answer: 'refused' })
  expect(disk.length).toBe(0)
})

// Columns: the homes read in turn, the result, then what the disk holds after 89 and after 95
// seconds. In the first row 'desk' and a failed reading keep the search going until 'attic'
// matches the target; the move then stays as arriving.
test.each([
  ['moved late', ['desk', undefined, 'attic'], { kind: 'moved' }, 'arriving', 'arriving'],
  ['is somewhere else', ['studio'], { kind: 'elsewhere', homeDeviceId: 'studio' }, undefined, undefined],
  ['stayed where it was', ['desk'], { kind: 'stayed' }, 'open', undefined],
  ['can’t be asked about', [undefined], null, 'open', 'open'],
])('after a lost answer the phone finds out that the companion %s', async (_, homes, found, early, late) => {
  const { clock, left, move, start } = phone()
  const send = (onSent: () => void) => {
    onSent()
    return lost()
  }
  // The last home is repeated for as long as the search goes on.
  const readHome = async () => (homes.length > 1 ? homes.shift() : homes[0])
  const result = start().carryOut(move(), { send, readHome, hasMoved })
  await clock.advance(89_000)
  // Nobody gives up before the companion had its time, and what is still open stays on the disk.
  expect(left()).toBe(early)
  await clock.advance(6_000)
  expect(await result).toEqual({ home: found })
  expect(left()).toBe(late)
})

test('what never went out is over at once', async () => {
  const { disk, move, start } = phone()
  // `send` fails without calling `onSent`, so the move is forgotten and the error passed on, with
  // no search for a home.
  await expect(start().carryOut(move(), { send: lost, readHome: async () => 'desk', hasMoved })).rejects.toThrow('lost')
  expect(disk.length).toBe(0)
})

test('an app killed in the middle tells after its next start where the companion lives, once', async () => {
  const { move, start } = phone()
  const never = new Promise<never>(() => undefined)
  const send = (onSent: () => void) => {
    onSent()
    return never
  }
  void start().carryOut(move(), { send, readHome: async () => 'desk', hasMoved })
  // Lets the pending promises run, so the move is on the disk before the next start reads it.
  await new Promise((resolve) => void setImmediate(resolve))
  const told: FoundHome[] = []
  const next = start()
  const settle = () =>
    next.settle(
      async () => 'attic',
      (_, home) => told.push(home),
      () => undefined,
    )
  // Of two calls at once, the second finds the move already in hand. The third finds it arriving,
  // which is followed but not told again.
  await Promise.all([settle(), settle()])
  await settle()
  expect(told).toEqual([{ kind: 'moved' }])
})

test('an app killed after the answer still follows the companion to its new home, until it has seen it there', async () => {
  const { left, move, start } = phone()
  await start().carryOut(move(), { send: async () => 'done', readHome: async () => 'desk', hasMoved })
  const next = start()
  const news: string[] = []
  const settle = () =>
    next.settle(
      async () => 'attic',
      () => news.push('told'),
      ({ conversationId }) => news.push(`follows ${conversationId}`),
    )
  await settle()
  // A fresh `move()` will do, because arrival is matched by bot and target device, not by id.
  await next.hasArrived(move())
  await settle()
  expect([news, left()]).toEqual([['follows talk'], undefined])
})
