/*
 * Runs a MemoryEntry against a small imitation of the computer, kept in the variables below and
 * reset before each test. Reads build profile data from the stored copy, and runs record their
 * input and then change or remove that copy. Tests open an entry, edit it or change the stored
 * copy behind its back, and then check what was sent, what is stored and what the entry's state
 * says.
 */
import { beforeEach, expect, test } from 'vitest'
import type { CompanionProfileData, CompanionProfilePanel } from '../profile-data'
import { MemoryEntry } from './memory-entry'

/** The computer's copy; null once it is gone. */
let stored: { title: string; body: string; revision: number } | null
/**
 * Holds the input of every run in order, including the empty object that a deletion sends.
 */
let sent: object[]
/**
 * The run still takes effect on the stored copy and only then throws, as when an answer is lost on
 * its way back.
 */
let losesAnswer: boolean
let isDeleted: boolean

const action = (id: string) => ({ id, label: id, fields: [], disabled: false, tone: 'neutral' as const })
async function readEntry(id: string): Promise<CompanionProfileData> {
  // NOT_FOUND in the message is what MemoryEntry looks for to tell a missing entry from a failed
  // read.
  if (!stored) throw new Error('[NOT_FOUND] No such resource')
  const { title, body, revision } = stored
  const ref = { collectionId: 'teammates', kind: 'bot', id }
  const panels: CompanionProfilePanel[] = [
    { id: 'entry', text: '', values: { title, body }, action: action('entry') },
    { id: 'remove', text: '', values: {}, action: action('remove') },
  ]
  return { resource: { ref, revision: String(revision), display: { title }, links: [] }, panels }
}
/**
 * Each change raises the revision, whether it stands for somebody else's edit or for the entry's
 * own save. Once the copy is gone it does nothing.
 */
const changeThere = (more: object) => {
  if (stored) stored = { ...stored, ...more, revision: stored.revision + 1 }
}

beforeEach(() => {
  stored = { title: 'Basil', body: 'Wilts at noon.', revision: 1 }
  sent = []
  losesAnswer = false
  isDeleted = false
})

/**
 * The entry is already loaded when this resolves. Since mayDiscard answers false, settle can be
 * true only if nothing is left unsaved.
 */
async function open(): Promise<MemoryEntry> {
  const entry = new MemoryEntry(
    'memory:fern/1',
    {
      ...{ language: () => 'en', readEntry, fits: () => true, isOnline: () => true, mayDiscard: async () => false },
      async run(_entry, actionId, input) {
        sent.push(input)
        if (actionId === 'remove') stored = null
        else changeThere(input)
        if (losesAnswer) throw new Error('INVOKE_TIMEOUT')
        return { effects: [] }
      },
    },
    () => {
      isDeleted = true
    },
  )
  await entry.load()
  return entry
}

test('only what was changed is sent, and blanks are no change', async () => {
  const entry = await open()
  entry.edit({ title: ' Basil  ', body: 'Wilts at noon.\n' })
  expect(await entry.settle()).toBe(true)
  expect(sent).toEqual([])
  // The second round matters: the first save leaves the state at 'saved', and settle saves again
  // only because the edit resets it. The title is absent from both inputs as it never changed.
  for (const body of ['Wilts.', 'Wilts at one.']) {
    entry.edit({ body })
    expect(await entry.settle()).toBe(true)
  }
  expect(sent).toEqual([{ body: 'Wilts.' }, { body: 'Wilts at one.' }])
})

test.each([
  ['keepMine', 'Mine'],
  ['takeTheirs', 'Theirs'],
] as const)('changed on both sides, both texts stay until the user chooses: %s', async (choice, left) => {
  const entry = await open()
  entry.edit({ body: 'Mine' })
  changeThere({ body: 'Theirs' })
  // The entry knows revision 1 and finds revision 2 with a text it has never seen, so it stops
  // before sending anything.
  expect(await entry.settle()).toBe(false)
  expect(entry.state.get()).toMatchObject({
    saveState: 'conflict',
    draft: { body: 'Mine' },
    theirs: { body: 'Theirs' },
  })
  expect(sent).toEqual([])
  // keepMine takes their copy as the new base and saves 'Mine' over it; takeTheirs drops the draft
  // and sends nothing.
  await entry[choice]()
  expect(stored?.body).toBe(left)
  expect(await entry.settle()).toBe(true)
})

test('lost answers end as what the computer has', async () => {
  losesAnswer = true
  const entry = await open()
  entry.edit({ body: 'Mine' })
  // The run throws after storing 'Mine'. Reading again finds revision 2 instead of 1 with the
  // wanted text, which counts as saved.
  expect(await entry.save()).toBe(true)
  await entry.remove()
  expect(isDeleted).toBe(true)
})

test('nothing is deleted that was changed since the user saw it', async () => {
  const entry = await open()
  changeThere({ body: 'Theirs' })
  await entry.remove()
  expect(isDeleted).toBe(false)
  expect(entry.state.get()).toMatchObject({ hasChanged: true, detail: { body: 'Theirs' } })
  // The first attempt brought the new revision on show, so this one matches it and goes through.
  await entry.remove()
  expect(isDeleted).toBe(true)
})
