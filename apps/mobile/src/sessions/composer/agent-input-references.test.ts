/*
 * Checks which links the reader of references accepts for several kinds. Both tables give complete
 * fields and a valid range, so the link alone decides between a reference and plain text.
 */
import { expect, test } from 'vitest'
import { readAgentInputReferences } from './agent-input-references'

const text = 'see it'
/**
 * The range 4 to 6 covers 'it' in 'see it', the very end of the text.
 */
const read = (kind: string, href: string, fields: object) =>
  readAgentInputReferences([{ kind, start: 4, end: 6, href, ...fields }], text).length === 1

test.each([
  ['session', 'zqt-tamber://session/a', { sessionId: 'a' }],
  ['bot', 'zephyn://bot/helper', { name: 'Helper' }],
  ['browser-tab', 'zephyn://browser-tab/7?url=https%3A%2F%2Fexample.com%2F%3Fa#x', { url: 'https://example.com/?a' }],
  ['desktop-window', 'zephyn://desktop-window/12/0?app=Notes', { appName: 'Notes' }],
  ['plugin-resource', 'zephyn://plugin-resource/git/issue/a%2F%29', { label: 'Issue' }],
])('a reference to a %s is read', (kind, href, fields) => {
  expect(read(kind, href, fields)).toBe(true)
})

// Among these are a foreign scheme, an encoded slash in a bot's id, a file address and one path
// segment too many.
test.each([
  ['session', 'https://example.com/session/a', { sessionId: 'a' }],
  ['bot', 'zephyn://bot/a%2Fb', { name: 'Helper' }],
  ['browser-tab', 'zephyn://browser-tab/7?url=file%3A%2F%2F%2Fetc%2Fhosts', { url: 'file:///etc/hosts' }],
  ['desktop-window', 'zephyn://desktop-window/0/3?app=Notes', { appName: 'Notes' }],
  ['plugin-resource', 'zephyn://plugin-resource/git/issue/a/b', { label: 'Issue' }],
])('a %s whose link leads elsewhere is text', (kind, href, fields) => {
  expect(read(kind, href, fields)).toBe(false)
})
