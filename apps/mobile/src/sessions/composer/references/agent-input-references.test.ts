/*
 * Runs made-up references and links through the readers, projections and builders next to it. The
 * two tables go through one helper, which places a single reference over the last word of a fixed
 * text and asks whether it survives. The other tests compare what agent and user get from the same
 * input, and send built links back through their parsers.
 */
import { expect, test } from 'vitest'
import {
  projectAgentFacingText,
  projectLiteralUserText,
  projectPersistedAgentFacingUserText,
  readAgentInputReferences,
} from './agent-input-references'
import {
  buildBotReferenceHref,
  buildPluginResourceReferenceHref,
  buildTodoReferenceHref,
  parseBotReferenceHref,
  parsePluginResourceReferenceHref,
  parseTodoReferenceHref,
} from './reference-links'

/**
 * Positions 4 to 6 cover 'it'; a change to this text moves the offsets used below.
 */
const text = 'see it'
/**
 * A refused reference is dropped without an error, so the length of the result is the answer.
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

// The fields are readable in each row, so the link alone decides: a foreign scheme, an encoded
// slash in an id, an address that is not http, a process number of 0, and one path part too many.
test.each([
  ['session', 'https://example.com/session/a', { sessionId: 'a' }],
  ['bot', 'zephyn://bot/a%2Fb', { name: 'Helper' }],
  ['browser-tab', 'zephyn://browser-tab/7?url=file%3A%2F%2F%2Fetc%2Fhosts', { url: 'file:///etc/hosts' }],
  ['desktop-window', 'zephyn://desktop-window/0/3?app=Notes', { appName: 'Notes' }],
  ['plugin-resource', 'zephyn://plugin-resource/git/issue/a/b', { label: 'Issue' }],
])('a %s whose link leads elsewhere is text', (kind, href, fields) => {
  expect(read(kind, href, fields)).toBe(false)
})

test('the agent reads where a reference leads, the user only what was typed', () => {
  const agentReferences = [{ kind: 'bot', start: 4, end: 6, href: 'zephyn://bot/helper', name: 'Helper' }]
  expect(projectAgentFacingText({ text, agentReferences })).toBe('see Helper (zephyn://bot/helper)')
  // Cutting out the reference leaves 'see ', and the trim takes the last space.
  expect(projectLiteralUserText({ text, agentReferences })).toBe('see')
  expect(projectPersistedAgentFacingUserText(JSON.stringify({ text, agentReferences }))).toMatch(/^see Helper/)
  // Plain text does not start with a brace or bracket, so it is not taken for a stored record.
  expect(projectPersistedAgentFacingUserText(text)).toBeNull()
})

test('what a link is built of is read from it again', () => {
  // The slash must come back from its encoded form, and the other marks are ones that
  // encodeURIComponent leaves as they are.
  const resource = { wispId: 'git', tool: 'issue', resourceId: "a/(b)'s!" }
  const href = buildPluginResourceReferenceHref(resource)
  expect(href).not.toMatch(/[()'!]/)
  expect(parsePluginResourceReferenceHref(href)).toEqual(resource)
  expect(parseTodoReferenceHref(buildTodoReferenceHref('bot 1', 'todo?'))).toEqual({ botId: 'bot 1', todoId: 'todo?' })
  expect(parseBotReferenceHref(buildBotReferenceHref('bot 1'))).toEqual({ botId: 'bot 1' })
})
