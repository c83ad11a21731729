/*
 * Checks the markup made from shared messages and the exchange of messages with the page that
 * draws the PNG. The markup tests turn sample records into HTML and look for what must or must not
 * stand in it. The export test plays the page's part itself through `receive`, and a clock moved
 * by hand stands in for real waiting.
 */
import { expect, test } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { shareColors as colors, record } from '../share-samples'
import { buildMessageHtml } from './message-markup'
import { PageExport } from './page-export'
import { buildConversationShareHtml } from './share-page'

const loaded = { uri: 'data:image/png;base64,AA==', width: 4, height: 4 }
const htmlOf = (message: ReturnType<typeof record>) => buildMessageHtml(message, colors, 300)

test('secrets are masked, and where that would cost a picture the page gives way to the drawing', () => {
  const masked = htmlOf(record('a', 'Use **sk-1234567890abcdef**'))
  expect(masked).toContain('[REDACTED_KEY]')
  expect(masked).not.toContain('sk-1234')
  expect(() => htmlOf(record('a', 'sk-1234567890abcdef ![bed](a.png)'))).toThrow(
    'conversation-share-image-requires-svg',
  )
})

test('what people wrote and called their files stays text', () => {
  const html = htmlOf({
    ...record('"><script>', ''),
    kind: 'user',
    body: '',
    bodyParts: [
      { kind: 'quote', label: '<b>Basil</b>' },
      { kind: 'text', text: 'and ![bed](a.png) ![gone](b.png)' },
      { kind: 'slash', label: '' },
    ],
    attachments: [{ kind: 'image', name: '"`x.png', uri: 'c' }],
    images: new Map([['a.png', loaded]]),
  })
  // The markup typed into the client id, the quote's label and the file's name must not come out
  // as tags or end an attribute early.
  expect(html).not.toMatch(/<script|<b>|"`x/)
  // `images` has an entry for `a.png` but none for `b.png` or the attachment's `c`, so one picture
  // can be drawn.
  expect(html.match(/<img /g)).toHaveLength(1)
  expect(html.match(/class="chip"/g)).toHaveLength(2)
})

test('a page says where messages were left out, and brings the large libraries only where they are needed', async () => {
  const page = (body: string) =>
    buildConversationShareHtml({
      messages: [record('a', body), record('c', 'End')],
      allShareableIds: ['a', 'b', 'c'],
      ...{ colors, width: 390 },
    })
  const [plain, formula] = [await page('Two beds'), await page('$$\na^2\n$$')]
  // `b` is shareable and lies between the two messages, yet isn't among them.
  expect(plain).toContain('<div class="gap">⋯</div>')
  expect([plain.length < 20_000, formula.includes('katex.render(')]).toEqual([true, true])
})

test('a page that is not ready is waited for, and one that never answers is given up', async () => {
  const clock = new ManualClock()
  const posted: string[] = []
  const work = new PageExport(() => (text) => posted.push(text), clock)
  const first = work.exportPng()
  // One second short of the 20,000 ms after which the second export below gives up.
  await clock.advance(19_000)
  work.receive('{"type":"conversation-share-ready"}')
  await clock.advance(0)
  expect(posted).toEqual(['{"id":"conversation-share-1","scale":2}'])
  work.receive('{"type":"conversation-share-export","id":"conversation-share-1","ok":true,"base64":"AA=="}')
  expect(await first).toBe('AA==')
  // The expectation is attached before the clock moves, so the rejection finds a handler waiting
  // for it.
  const second = expect(work.exportPng()).rejects.toThrow('timed out')
  await clock.advance(20_000)
  await second
  const third = expect(work.exportPng()).rejects.toThrow('export failed')
  await clock.advance(0)
  // The export that timed out used up number 2, so this answer has to carry number 3.
  work.receive('{"type":"conversation-share-export","id":"conversation-share-3","ok":true,"base64":""}')
  await third
  expect(clock.pending).toBe(0)
})
