/*
 * Checks what the mail parser accepts and what it falls back to, and how dates in heads are read.
 * The cases start from one smallest valid mail and spread a change over it, so that a result can
 * be put down to that change.
 */
import { expect, test } from 'vitest'
import { formatMailDate, parseMailDate } from './mail-date'
import { mailParticipantEmail, parseMailMessage } from './mail-message'

const summary = (messageId: string, url = `https://mail.example/${messageId}`) => ({
  ...{ messageId, url, from: 'a@b.example', date: '', subject: '', snippet: '' },
})
const mail = {
  ...{ accountId: 'a', messageId: 'm', from: '', to: '', cc: '', bcc: '', subject: '', date: '' },
  ...{ bodyText: '', bodyHtml: '', attachments: [] },
}
const thread = (...messages: object[]) => ({ conversation: { threadId: 't', messages } })
/**
 * Undefined when the whole mail is refused, which differs from a mail whose thread fell back to
 * itself.
 */
const idsOf = (more: object) => parseMailMessage({ ...mail, ...more })?.conversation.map(({ messageId }) => messageId)

// Only the first thread is taken as it is. The second lacks the opened mail "m" and the last names
// it twice, so both give way to a thread of that mail alone.
test('a thread that can’t be trusted leaves the mail alone', () => {
  expect(idsOf(thread(summary('l'), summary('m')))).toEqual(['l', 'm'])
  expect(idsOf(thread(summary('l')))).toEqual(['m'])
  expect(idsOf(thread(summary('m'), summary('l', 'http://mail.example/')))).toEqual(['m'])
  expect(idsOf(thread(summary('m'), summary('m')))).toEqual(['m'])
})

test.each([{ messageId: '' }, { attachments: undefined }, { from: null }])('%j makes it no mail', (more) => {
  expect(parseMailMessage({ ...mail, ...more })).toBeNull()
})

// The capital letter keeps the first photo out: an address has to be in its normal form already,
// it is not corrected.
test('photos belong to plain addresses', () => {
  const photo = (email: string) => ({ email, url: 'https://a.example/p.png' })
  const parsed = parseMailMessage({ ...mail, participantPhotos: [photo('Rosa@b.example'), photo('rosa@b.example')] })
  expect(parsed?.participantPhotos).toHaveLength(1)
  expect(mailParticipantEmail('"Field, Rosa" <Rosa@Seeds.example>')).toBe('rosa@seeds.example')
})

// The second row is four hours behind UTC, so 09:12 becomes 13:12, and the trailing remark is
// ignored. The third does not fit the header pattern and goes through `Date.parse`.
test.each([
  ['Mon, 26 Oct 2026 09:12:00 +1300', '2026-10-25T20:12:00.000Z'],
  ['26 Oct 2026 09:12 EDT (New York)', '2026-10-26T13:12:00.000Z'],
  ['2026-10-26T09:12:00Z', '2026-10-26T09:12:00.000Z'],
])('%s is %s', (text, moment) => {
  // A null would become 1970 here and fail the comparison.
  expect(new Date(parseMailDate(text) ?? 0).toISOString()).toBe(moment)
})

test('a date that says nothing stands as it came', () => {
  expect(formatMailDate('some day', 'en')).toBe('some day')
})
