/*
 * Tests StoredChoices against a storage that lives in a variable and can be made to fail. Changes
 * and hydrate share one serial queue, so awaiting hydrate after a setter also waits for the writes
 * queued before it; the tests look at the storage only then.
 */
import { expect, test } from 'vitest'
import { StoredChoices } from './stored-choices'

function createStorage(text: string | null = null) {
  const writes: string[] = []
  const storage = {
    isBroken: false,
    getItem: async () => {
      if (storage.isBroken) throw new Error('not now')
      return text
    },
    setItem: async (_: string, next: string) => {
      text = next
      writes.push(next)
    },
    removeItem: async () => {},
  }
  return { storage, writes, stored: () => JSON.parse(text ?? 'null') }
}
const slot = (effortByModel: object, fastByModel: object = {}) => ({ 'pi:zq': { effortByModel, fastByModel } })

test('what changed before the stored choices were read joins them, and what was forgotten stays so', async () => {
  const { storage, stored } = createStorage(
    JSON.stringify({ desk: slot({ a: 'low', b: 'low' }), other: slot({ c: 'max' }) }),
  )
  const choices = new StoredChoices(storage, 'key')
  const memory = choices.memoryOf('desk')
  memory.setEffort('pi', 'zq', 'a', 'high')
  memory.clearEffort('pi', 'zq', 'b')
  memory.setFast('pi', 'zq', 'a', false)
  await choices.hydrate()
  // The stored low for a gives way to high, b is forgotten although it was stored, and the scope
  // that nobody touched comes through whole.
  expect(stored()).toEqual({ desk: slot({ a: 'high' }, { a: false }), other: slot({ c: 'max' }) })
  // Plain objects inherit toString, so this holds only if lookups take own keys. memory was taken
  // before the changes and still reads the present choices.
  expect([memory.getFast('pi', 'zq', 'a'), memory.getEffort('pi', 'zq', 'toString')]).toEqual([false, undefined])
})

test('one failed read costs nothing that was stored', async () => {
  const { storage, writes, stored } = createStorage(JSON.stringify({ desk: slot({ a: 'low' }) }))
  storage.isBroken = true
  const choices = new StoredChoices(storage, 'key')
  choices.memoryOf('desk').setEffort('pi', 'zq', 'b', 'high')
  await choices.hydrate()
  // The failed read stops the queued write before setItem, while the change already counts in
  // memory.
  expect([writes, choices.memoryOf('desk').getEffort('pi', 'zq', 'b')]).toEqual([[], 'high'])
  storage.isBroken = false
  choices.memoryOf('desk').setEffort('pi', 'zq', 'c', 'high')
  await choices.hydrate()
  expect(stored()).toEqual({ desk: slot({ a: 'low', b: 'high', c: 'high' }) })
})

test('odd entries cost themselves, the same value again is no change', async () => {
  const odd = {
    '': slot({ a: 'low' }),
    desk: { ...slot({ a: '', b: 'low' }, { a: 'yes' }), 'pi:x': { effortByModel: [] } },
  }
  const { storage, writes } = createStorage(JSON.stringify(odd))
  const choices = new StoredChoices(storage, 'key')
  await choices.hydrate()
  const memory = choices.memoryOf('desk')
  expect([memory.getEffort('pi', 'zq', 'a'), memory.getEffort('pi', 'zq', 'b')]).toEqual([undefined, 'low'])
  // Taken after hydrate, because the merge itself raises the version.
  const version = choices.version.get()
  // Neither call queues a write: low is already held, and an empty scope is refused.
  memory.setEffort('pi', 'zq', 'b', 'low')
  choices.memoryOf('').setEffort('pi', 'zq', 'b', 'high')
  await choices.hydrate()
  expect([writes, choices.version.get()]).toEqual([[], version])
})
