/*
 * Tests drafts against a store in memory and a clock that is moved by hand. A second instance on
 * the same store plays the next start of the app: it shares the rows but not the memory, so it
 * shows what really reached the store.
 */
import { expect, test } from 'vitest'
import { ManualClock, settle } from '@/lib/manual-clock'
import { composerDocumentProjectedText, textComposerDocument } from '../document/composer-document'
import { createComposerDrafts } from './composer-drafts'

/**
 * `writes` records each value set, in order, so a test can tell one write from two with the same
 * result.
 */
function setUp() {
  const clock = new ManualClock()
  const rows = new Map<string, string>()
  const writes: string[] = []
  const store = {
    getAllKeys: async () => [...rows.keys()],
    getItem: async (key: string) => rows.get(key) ?? null,
    removeItem: async (key: string) => void rows.delete(key),
    multiRemove: async (keys: readonly string[]) => keys.forEach((key) => void rows.delete(key)),
    async setItem(key: string, value: string) {
      writes.push(value)
      rows.set(key, value)
    },
  }
  return { clock, store, writes, drafts: createComposerDrafts(store, clock) }
}
const before = textComposerDocument('sent')
const after = textComposerDocument('')
const textOf = async (drafts: ReturnType<typeof createComposerDrafts>) => {
  const document = await drafts.readComposerDocumentDraft('s')
  return document && composerDocumentProjectedText(document)
}

test('what was written is on disk as soon as the keys rest, also for the next start', async () => {
  const { clock, store, writes, drafts } = setUp()
  // The id with blanks and the one without name the same draft.
  drafts.saveComposerDraft(' s ', 'a')
  // One millisecond short of the quiet time. The next save starts the wait again, so 'a' is never
  // written.
  await clock.advance(399)
  drafts.saveComposerDraft('s', 'ab')
  await clock.advance(400)
  expect(writes).toEqual(['ab'])
  expect(await createComposerDrafts(store, clock).readComposerDraft('s')).toBe('ab')
  // An empty text removes the row, which the next instance reads as null.
  drafts.saveComposerDraft('s', '')
  await drafts.flushComposerDraftWrites()
  expect(await createComposerDrafts(store, clock).readComposerDraft('s')).toBeNull()
})

test('a sent input is no draft any more, and what was written since stays', async () => {
  const { clock, store, drafts } = setUp()
  drafts.saveComposerDocumentDraft('s', before)
  // Nothing was written yet at this point; reconciling first flushes the sent document and then
  // replaces it, in memory and in the store.
  await drafts.reconcileCommittedComposerDraft('s', { before, after }, () => undefined)
  expect(await textOf(drafts)).toBe('')
  expect(await textOf(createComposerDrafts(store, clock))).toBe('')

  drafts.saveComposerDocumentDraft('s', before)
  await drafts.flushComposerDraftWrites()
  // The store holds the sent document and memory a newer one, whose timer is still running.
  drafts.saveComposerDocumentDraft('s', textComposerDocument('newer'))
  await drafts.reconcileCommittedComposerDraft('s', { before, after }, () => undefined)
  expect(await textOf(drafts)).toBe('newer')
  expect(await textOf(createComposerDrafts(store, clock))).toBe('newer')
})

test('quotes of an earlier run stay when others join them', async () => {
  const { clock, store, drafts } = setUp()
  await drafts.appendQuote('s', { text: 'first' })
  await clock.advance(400)
  const restarted = createComposerDrafts(store, clock)
  // Both calls begin before the stored quote is loaded. The result has to hold all three, in the
  // order of the calls.
  await Promise.all(['second', 'third'].map((text) => restarted.appendQuote('s', { text })))
  await clock.advance(400)
  const quotes = await createComposerDrafts(store, clock).hydrateQuotes('s')
  expect(quotes.map(({ text }) => text)).toEqual(['first', 'second', 'third'])
})

test('a damaged draft is told, not replaced', async () => {
  const { store, drafts } = setUp()
  const key = 'zqt.mobileComposerDocument.v1.s'
  // Written past the drafts, as a version that the parser does not accept.
  await store.setItem(key, '{"version":2,"nodes":[]}')
  expect(await textOf(drafts)).toBeNull()
  const reconciled = drafts.reconcileCommittedComposerDraft('s', { before, after }, () => undefined)
  // The error comes before anything is written, so the row stays as it was.
  await expect(reconciled).rejects.toThrow('COMPOSER_DRAFT_INVALID')
  expect(await store.getItem(key)).toBe('{"version":2,"nodes":[]}')
})

test('the tasks with something unsent are known, also those of an earlier run', async () => {
  const { clock, store, drafts } = setUp()
  // The slash checks that an id survives being encoded into a key and decoded again.
  drafts.saveComposerDocumentDraft('a/1', before)
  drafts.saveComposerDocumentDraft('b', before)
  // A document with only a blank is saved but does not count as unsent.
  drafts.saveComposerDocumentDraft('c', textComposerDocument(' '))
  await drafts.flushComposerDraftWrites()
  const next = createComposerDrafts(store, clock)
  // Subscribing is what starts the search of the store.
  next.unsentDrafts.subscribe(() => {})
  await settle()
  expect([...next.unsentDrafts.get()]).toEqual(['a/1', 'b'])
  // What remains after this send is empty, so the session leaves the set, just as a cleared one
  // does.
  await next.reconcileCommittedComposerDraft('a/1', { before, after }, () => {})
  next.clearComposerDraft('b')
  expect([...next.unsentDrafts.get()]).toEqual([])
})
