/*
 * Checks that an edit touches the source only where the words differ, that unfit edits are refused
 * whole, and that the shown document has lost its scripts, handlers and outside addresses. The
 * samples are small mails with the things that make offsets hard: nested tables, entities,
 * indented lines and two kinds of line ends.
 */
import { expect, test } from 'vitest'
import { applyMailInlineEdits, hasMailExternalImages, mailInlineRuns, safeMailDocument } from './mail-source'

/**
 * The id of the run with exactly this text. A text that is not found gives "-1", which is no valid
 * id and makes the edit null.
 */
const runOf = (source: string, text: string) => String(mailInlineRuns(source).findIndex((run) => run.text === text))

test('one changed word changes nothing else in a mail of nested tables', () => {
  const source =
    '<table width=600><tr><td>\n <table><tr><td style="color:red">Dear&nbsp;Fern,</td><td>ten beds</td></tr></table></td></tr></table>'
  // Angle brackets that the user types are text, so they arrive escaped.
  const edited = applyMailInlineEdits(source, { [runOf(source, 'ten beds')]: 'two <b> beds' })
  expect(edited?.html).toBe(source.replace('ten beds', 'two &lt;b&gt; beds'))
})

test('where the source breaks its lines is neither shown nor changed', () => {
  const source = '<td>\n    Dear&nbsp;Fern,\n    the seeds <b>come</b>\n    soon.<br>\n    Ada\n  </td>'
  const runs = mailInlineRuns(`<table><tr>${source}</tr></table>`).map(({ text }) => text)
  // Space at the edges of a line is gone, a broken line between words is one space, and the `br`
  // is a run of its own. That makes "Ada" number 4.
  expect(runs).toEqual(['Dear\u00a0Fern, the seeds ', 'come', ' soon.', '\n', 'Ada'])
  const whole = `<table><tr>${source}</tr></table>`
  const edited = applyMailInlineEdits(whole, { 0: 'Dear\u00a0Fern, the new\nseeds ', 4: 'Ada & Rosa' })
  expect(edited?.html).toBe(whole.replace('the seeds', 'the new<br>seeds').replace('Ada', 'Ada &amp; Rosa'))
  expect(edited?.text).toBe('Dear\u00a0Fern, the new\nseeds come soon.\nAda & Rosa')
  // The parser turns both signs of such a line end into one, so text and source differ in length;
  // the offsets still have to hit the name.
  const dos = whole.replaceAll('\n', '\r\n')
  expect(applyMailInlineEdits(dos, { 4: 'Rosa' })?.html).toBe(dos.replace('Ada', 'Rosa'))
  expect(mailInlineRuns('<pre>a\n  b</pre>')[0]?.text).toBe('a\n  b')
})

test('text that stands in several places at once is never written over', () => {
  // The parser moves "A" and "B" out of the table into one text node. Its place in the source
  // spans the cell between them, so writing there would wipe out the cell.
  const source = '<table>A<tr><td>CELL</td></tr>B</table>'
  const stray = mailInlineRuns(source).findIndex(({ isPlain }) => !isPlain)
  expect(stray).toBeGreaterThanOrEqual(0)
  expect(applyMailInlineEdits(source, { [stray]: 'C' })).toBeNull()
})

test('what is too long to be sent is refused whole', () => {
  expect(applyMailInlineEdits('<p>Short</p>', { 0: 'x'.repeat(16_001) })).toBeNull()
  // The edited run with the blank line and "More" comes to 16,005 characters: the text is measured
  // as a whole, not just run by run.
  expect(applyMailInlineEdits('<p>Short</p><p>More</p>', { 0: 'x'.repeat(15_999) })).toBeNull()
})

const EDITING = { isEditable: true, loadsPictures: false }

test('a mail can neither run nor load anything', () => {
  const shown = safeMailDocument(
    '<p onclick="x()" style="background:url(https://a.example)">Hi<script>x()</script><img src="https://a.example/p.png"><a href="javascript:x()">go</a></p>',
    EDITING,
  )
  expect(shown).not.toMatch(/onclick|script|a\.example/)
  expect(shown).toContain('>Hi</span>')
})

test('pictures of the sender come only when they are asked for', () => {
  // An address that begins with two slashes counts as outside and is completed with https; the
  // `cid:` picture belongs to the mail.
  const mail = '<p>Hi<img src="//count.example/seen.gif"><img src="cid:fern@b"></p>'
  expect(hasMailExternalImages(mail)).toBe(true)
  expect(hasMailExternalImages('<p><img src="cid:fern@b"><script><img src="https://a.example/"></script></p>')).toBe(
    false,
  )
  const reading = { isEditable: false, loadsPictures: false }
  expect(safeMailDocument(mail, reading)).not.toContain('count.example')
  expect(safeMailDocument(mail, { ...reading, loadsPictures: true })).toContain('src="https://count.example/seen.gif"')
})
