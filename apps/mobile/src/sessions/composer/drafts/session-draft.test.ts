/*
 * Runs the session draft against the actual draft functions and key-value store, with `task` as
 * the one id, and mostly compares the field's text with the stored text. Drafts live in memory as
 * well as in the store, so the cases begin with both cleared, and those that need a restart write
 * to the store directly.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { keyValueStore } from '@/platform/storage/key-value-store'
import {
  type ComposerDocument,
  composerDocumentProjectedText,
  emptyComposerDocument,
  textComposerDocument,
} from '../document/composer-document'
import { formatQuoteForSend } from '../quotes/chat-quote-format'
import * as drafts from './mobile-composer-drafts'
import { createSessionDraft, openSessionDraft } from './session-draft'

const stored = async () => {
  // Saved drafts may still be waiting to be written; without the flush the store could show an
  // older text.
  await drafts.flushComposerDraftWrites('task')
  const document = await keyValueStore.getItem('zqt.mobileComposerDocument.v1.task')
  return document === null ? '' : composerDocumentProjectedText(JSON.parse(document) as ComposerDocument)
}
/** As after a restart: on disk, and nothing in memory. */
async function leaveOnDisk(text: string): Promise<void> {
  await drafts.clearComposerDrafts()
  await keyValueStore.setItem('zqt.mobileComposerDocument.v1.task', JSON.stringify(textComposerDocument(text)))
}
const text = (draft: ReturnType<typeof createSessionDraft>) => composerDocumentProjectedText(draft.current())

describe('the draft of a task', () => {
  beforeEach(() => drafts.clearComposerDrafts())

  it('keeps what was typed before the disk answered, behind what was stored', async () => {
    await leaveOnDisk('a long thought')
    const draft = createSessionDraft('task')
    draft.take(textComposerDocument('a'))
    // Nothing is saved before the first `hydrate`, so the early "a" can't overwrite the longer
    // stored text.
    expect(await stored()).toBe('a long thought')
    await draft.hydrate()
    // Memory was empty when the draft was made, so "a" counts as new typing and goes behind the
    // stored text.
    expect(text(draft)).toBe('a long thought\n\na')
    expect(await stored()).toBe('a long thought\n\na')
  })

  it('does not bring back what was sent before the disk answered', async () => {
    drafts.saveComposerDocumentDraft('task', textComposerDocument('sent at once'))
    const draft = createSessionDraft('task')
    const resume = draft.hold()
    draft.show(emptyComposerDocument())
    // The draft began with text and now differs from it, so the empty field wins over the stored
    // copy. The hold delays the save until `resume()`.
    await draft.hydrate()
    resume()
    expect([text(draft), await stored()]).toEqual(['', ''])
  })

  it('takes in what other screens left for it, once', async () => {
    await leaveOnDisk('see')
    const draft = createSessionDraft('task')
    await draft.hydrate()
    drafts.appendQuote('task', { text: 'quoted' })
    // The two calls run one after the other: the first moves the quote into the draft and clears
    // it, so the second finds none to add.
    await Promise.all([draft.hydrate(), draft.hydrate()])
    expect(draft.current().nodes).toMatchObject([{ text: 'see' }, { type: 'quote', quote: { text: 'quoted' } }])
    expect(await drafts.hydrateQuotes('task')).toEqual([])
  })

  it('stays what it is while an older message stands in its field, even one that opened first', async () => {
    await leaveOnDisk('mine')
    const draft = createSessionDraft('task')
    draft.lend(textComposerDocument('an older message'))
    await draft.hydrate()
    draft.take(textComposerDocument('an older message, changed'))
    draft.putBack(textComposerDocument('not sent'))
    // `take` changes only the lent field, while `hydrate` and `putBack` work on the draft set
    // aside: "mine" arrives first, then "not sent" goes in front of it.
    expect([text(draft), await stored()]).toEqual(['an older message, changed', 'not sent\n\nmine'])
    draft.reclaim()
    expect(text(draft)).toBe('not sent\n\nmine')
  })

  it('gets back a message that failed after the user had left and come again', async () => {
    const left = createSessionDraft('task')
    await left.hydrate()
    left.take(textComposerDocument('hello'))
    const resume = left.hold()
    left.show(emptyComposerDocument())
    // The hold is still open, so this returns `left` itself, and what is put back there shows here
    // as well.
    const shown = openSessionDraft('task')
    await shown.hydrate()
    expect(text(shown)).toBe('')
    left.putBack(textComposerDocument('hello'))
    resume()
    expect([text(shown), await stored()]).toEqual(['hello', 'hello'])
  })

  it('gives quotes of an older draft their places in the text again', async () => {
    await drafts.clearComposerDrafts()
    const quote = { text: 'quoted' }
    const encodedBody = `before\n\n${formatQuoteForSend(quote)}\n\nafter`
    const projectedText = 'before\n\nafter'
    await keyValueStore.setItem('zqt.mobileComposerDraft.v1.task', projectedText)
    // Only plain text is stored, no document, so `hydrate` takes the migration path. The encoded
    // body has the quote between "before" and "after", which the projected text lacks.
    const quotes = { version: 2, quotes: [quote], orderedDraft: { encodedBody, projectedText } }
    await keyValueStore.setItem('zqt.chatQuotes.v1.task', JSON.stringify(quotes))
    const draft = createSessionDraft('task')
    await draft.hydrate()
    expect(draft.current().nodes.map(({ type }) => type)).toEqual(['text', 'quote', 'text'])
  })
})
