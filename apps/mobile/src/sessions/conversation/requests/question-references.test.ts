/*
 * Checks which parts of a question become links, by writing the pieces back as one text with the
 * links marked.
 */
import { expect, test } from 'vitest'
import { splitQuestionReferences } from './question-references'

/** Links in angle brackets, so that a text shows where they are. */
const marked = (text: string) =>
  splitQuestionReferences(text)
    .map(({ text: shown, href }) => (href === undefined ? shown : href === shown ? `<${shown}>` : `<${shown}=${href}>`))
    .join('')

// Closing punctuation stays outside a link, in Chinese text as well. A path with a space in a
// folder name stays plain, and so do 'about:' and 'mailto:' targets. A line number after a file
// name belongs to the link.
test.each([
  ['see /Users/me/My Project/notes.md for details', 'see /Users/me/My Project/notes.md for details'],
  ['open /tmp/build.log.', 'open </tmp/build.log>.'],
  ['/tmp /var both', '</tmp> </var> both'],
  ['[spec](docs/spec.md) and [x](about:blank)', '<spec=docs/spec.md> and [x](about:blank)'],
  ['`src/main.go:12` or `a b`', '<src/main.go:12> or `a b`'],
  ['~/notes.md, C:\\repo\\main.go', '~/notes.md, <C:\\repo\\main.go>'],
  ['e.g. this', '<e.g>. this'],
  ['（看 https://a.b/c?d=1。好）', '（看 <https://a.b/c?d=1>。好）'],
  ['HTTPS://A.b/x, then', '<HTTPS://A.b/x>, then'],
  ['mailto:ann@x.org', 'mailto:ann@x.org'],
])('%s', (text, expected) => {
  expect(marked(text)).toBe(expected)
})
