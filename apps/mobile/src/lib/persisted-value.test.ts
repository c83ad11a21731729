/*
 * Exercises a persisted value against an in-memory storage that can fail and whose writes take
 * uneven time. The cases cover reading, a choice made during the read, the order of writes, and
 * failures.
 */
import { expect, test } from 'vitest'
import { createPersistedValue, parseVersioned, type StringStorage } from './persisted-value'

class FakeStorage implements StringStorage {
  stored: string | null
  /**
   * While set, reads and writes reject; removal does not look at it.
   */
  failure: Error | null = null
  private writes = 0

  constructor(stored: string | null) {
    this.stored = stored
  }
  async getItem() {
    if (this.failure) throw this.failure
    return this.stored
  }
  /**
   * Write number n, counted from 0, waits 10 - n promise turns: ten for the first, nine for the
   * second.
   */
  async setItem(_key: string, value: string) {
    // The first write takes longest: without an order of its own it would land last.
    for (let turn = this.writes++; turn < 10; turn++) await Promise.resolve()
    if (this.failure) throw this.failure
    this.stored = value
  }
  async removeItem() {
    this.stored = null
  }
}

const sizeOf = (storage: StringStorage) =>
  createPersistedValue({
    storage,
    key: 'size',
    fallback: 12,
    // Null for a size that is not a number makes `hydrate` keep the fallback of 12.
    parse: (text) => parseVersioned(text, 2, ({ size }) => (typeof size === 'number' ? size : null)),
    serialize: (size) => JSON.stringify({ version: 2, size }),
  })

test.each([
  ['nothing', null, 12],
  ['a value', '{"version":2,"size":15}', 15],
  ['a value of another version', '{"version":1,"size":15}', 12],
  ['a record without the value', '{"version":2}', 12],
  ['a damaged text', '{"version":2,"si', 12],
  ['null', 'null', 12],
])('reads %s', async (_case, text, expected) => {
  const value = sizeOf(new FakeStorage(text))
  expect(await value.hydrate()).toBe(expected)
  expect(value.get()).toBe(expected)
})

test('what the user chose before the stored value was read stays', async () => {
  const storage = new FakeStorage('{"version":2,"size":15}')
  const value = sizeOf(storage)
  const hydrating = value.hydrate()
  // `set` marks the value as chosen before the pending read is handled, so the stored 15 is
  // dropped when it arrives.
  await value.set(20)
  expect([await hydrating, value.get()]).toEqual([20, 20])
  await value.set(21)
  // Joins the first read but answers with the value now in force, neither the stored 15 nor the
  // earlier 20.
  expect(await value.hydrate()).toBe(21)
})

test('writes land in order, and the default leaves no key', async () => {
  const storage = new FakeStorage(null)
  const value = sizeOf(storage)
  // Both calls are made before either write ends. Run side by side, 14 would land after nine turns
  // and 13 would then overwrite it.
  await Promise.all([value.set(13), value.set(14)])
  expect(storage.stored).toBe('{"version":2,"size":14}')
  // 12 equals the fallback, so this removes the key instead of writing it.
  await value.set(12)
  expect(storage.stored).toBeNull()
})

test('a store that fails reaches whoever set the value, which holds for this run', async () => {
  const storage = new FakeStorage(null)
  const value = sizeOf(storage)
  storage.failure = new Error('disk full')
  expect(await value.hydrate()).toBe(12)
  await expect(value.set(13)).rejects.toThrow('disk full')
  expect(value.get()).toBe(13)
  storage.failure = null
  // The rejected write before this one must not block the queue.
  await value.set(14)
  expect(storage.stored).toContain('14')
})
