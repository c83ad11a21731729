/*
 * Runs the memory of rich answers and the submission controller against a fake storage and, where
 * timing matters, a hand-driven clock. The storage tests fill the text first, change the memory
 * before or after the read, and then look at what was written or at what a second memory loads
 * from the same storage. The limits and the sending are checked without waiting for real time.
 */
import { expect, test, vi } from 'vitest'
import { ManualClock, settle } from '@/lib/manual-clock'
import { RichInteractionMemory, type RichInteractionStorage } from './rich-interaction-memory'
import { RichSubmissionController } from './rich-submissions'

class FakeStorage implements RichInteractionStorage {
  text: string | null = null
  fails = false
  writes = 0

  async read() {
    if (this.fails) throw new Error('locked')
    return this.text
  }
  async write(text: string) {
    this.writes++
    this.text = text
  }
}

const stored = (entries: unknown, version = 1) => JSON.stringify({ version, entries })

test('what was chosen survives a restart, under any name', async () => {
  const clock = new ManualClock()
  const storage = new FakeStorage()
  // Only a and b can come back from this text: 'no name' is refused as a slot, {} as a value, and
  // the last two items are not a key with its members.
  storage.text = stored([['u:d:s', { a: 1, b: 2, 'no name': 1, c: {} }], ['bad'], 7])
  const memory = new RichInteractionMemory(storage, clock)
  memory.set('u:d:s', [['a', 'newer']])
  memory.set('__proto__', [['__proto__', true]])
  await clock.advance(100)
  // Setting again at 100 ms starts the 200 ms delay anew, so the single write comes at 300 ms and
  // carries all three changes.
  memory.set('u:d:s', [['constructor', 3]])
  await clock.advance(199)
  await settle()
  expect(storage.writes).toBe(0)
  await clock.advance(1)
  await settle()
  expect(storage.writes).toBe(1)
  const restarted = new RichInteractionMemory(storage, clock)
  await restarted.load()
  expect(Object.fromEntries(restarted.get('u:d:s'))).toEqual({ a: 'newer', b: 2, constructor: 3 })
  expect([...restarted.get('__proto__')]).toEqual([['__proto__', true]])
})

test('a failed read never lets a write delete what is stored', async () => {
  const clock = new ManualClock()
  const storage = new FakeStorage()
  storage.text = stored([['old', { text: 'sent' }]])
  storage.fails = true
  const memory = new RichInteractionMemory(storage, clock)
  await memory.load()
  memory.set('new', [['a', 1]])
  // The flush tries the read a second time, fails again and gives up before it writes.
  await memory.flush()
  expect(storage.writes).toBe(0)
  storage.fails = false
  await memory.flush()
  expect(storage.text).toBe(
    stored([
      ['old', { text: 'sent' }],
      ['new', { a: 1 }],
    ]),
  )
})

// In order: an unknown version, entries that are no list, broken JSON, and valid JSON which
// trailing blanks push past the length limit.
test.each([stored([['k', { a: 1 }]], 2), stored({ k: 1 }), '[', `${stored([['k', { a: 1 }]])}${' '.repeat(524_288)}`])(
  'a stored text that does not fit is left alone',
  async (text) => {
    const storage = new FakeStorage()
    storage.text = text
    const memory = new RichInteractionMemory(storage)
    await memory.load()
    expect(memory.serialize()).toBe(stored([]))
  },
)

test('the memory stays small', () => {
  const memory = new RichInteractionMemory()
  for (let index = 0; index < 257; index++) memory.set(`k${index}`, [['a', index]])
  expect([memory.get('k0').size, memory.get('k1').size]).toEqual([0, 1])
  // The quotes and the name around 65,536 characters make the entry too long, so set refuses it
  // and hands back the old one with its single member.
  expect(memory.set('k1', [['b', 'x'.repeat(65_536)]]).size).toBe(1)
  // Twelve entries of about 60,000 characters exceed 524,288, so only the last eight can stay.
  for (let index = 0; index < 12; index++) memory.set(`big${index}`, [['a', 'x'.repeat(60_000)]])
  expect(memory.serialize().length).toBeLessThanOrEqual(524_288)
  expect(memory.get('big11').size).toBe(1)
})

test('a message is sent once, and again only after a failure', async () => {
  const controller = new RichSubmissionController(new RichInteractionMemory(new FakeStorage()))
  const send = vi
    .fn<(text: string) => Promise<boolean>>()
    .mockResolvedValueOnce(false)
    .mockRejectedValueOnce(new Error())
    .mockResolvedValue(true)
  // The answers are false, a rejection, then true: three rounds call send once each despite the
  // double press, and the fourth finds the receipt and calls nothing.
  for (const status of ['failed', 'failed', 'sent', 'sent']) {
    await Promise.all([controller.submit('k', 'go', send), controller.submit('k', 'go', send)])
    expect(controller.status('k', 'go')).toBe(status)
  }
  expect(send).toHaveBeenCalledTimes(3)
  expect([controller.status('k'), controller.status('k', 'other')]).toEqual(['idle', 'idle'])
})
