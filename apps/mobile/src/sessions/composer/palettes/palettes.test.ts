/*
 * Checks the palettes' pure functions without a device or a rendered screen: finding triggers,
 * ranking matches, reading commands and rewriting the document. Small builders make the nodes and
 * plugins, and results are compared as nodes where their order matters and as projected text where
 * the wording does.
 */
import { expect, test } from 'vitest'
import { type ComposerDocument, type ComposerNode, composerDocumentProjectedText } from '../document/composer-document'
import { mentionComposerNode } from '../document/document-editing'
import { filterAtResources } from './at-resources'
import { appendComposerPluginTrigger, filterComposerPlugins, placeComposerPlugin } from './composer-plugins'
import {
  completeTrigger,
  composerTypedText,
  detectComposerPluginTrigger,
  detectComposerTrigger,
} from './composer-trigger'
import {
  buildLearnCardData,
  buildLearnStartRequest,
  buildMobileSideChatDraft,
  parseMobileDesktopCommand,
} from './desktop-commands'
import { filterSlashCommands, mergeMobileLocalSlashCommands, parseMobileLocalSystemCommand } from './slash-commands'

/**
 * Leaves the nodes as they are given, without normalizing them, so a test decides exactly what a
 * function receives.
 */
const document = (...nodes: ComposerNode[]): ComposerDocument => ({ version: 1, nodes })
const text = (words: string): ComposerNode => ({ type: 'text', text: words })
const quote: ComposerNode = { type: 'quote', quote: { text: 'earlier' } }
/**
 * The cast to `never` lets this partial plugin stand in for the full type.
 */
const plugin = (name: string, command?: string, enabled = true) =>
  ({ manifest: { id: name, name, command }, enabled }) as never

// A slash opens a list only while the text is a single word, so the blank in "/review it" closes
// it. An "@" needs a blank or the start before it, which "mail@home" lacks.
test.each([
  ['/re', { kind: 'slash', query: 're' }],
  ['/review it', null],
  ['see /etc', null],
  ['look at @src/a', { kind: 'at', query: 'src/a' }],
  ['mail@home', null],
  ['@', { kind: 'at', query: '' }],
])('%j opens %j', (draft, trigger) => {
  // `from` is left out here; a null result passes through for the drafts that open nothing.
  const found = detectComposerTrigger(draft)
  expect(found && { kind: found.kind, query: found.query }).toEqual(trigger)
})

// The first character of the last word decides: "$a$b" is one trigger with the query "a$b", and "$
// " has no last word at all.
test.each([
  [' $', { from: 1, query: '' }],
  ['$git', { from: 0, query: 'git' }],
  ['a$b', null],
  ['$a$b', { from: 0, query: 'a$b' }],
  ['$ ', null],
  ['￥x', { from: 0, query: 'x' }],
])('%j names the plugins %j', (draft, trigger) => expect(detectComposerPluginTrigger(draft)).toEqual(trigger))

test('a chosen file takes the place of what was typed for it', () => {
  const entry = { type: 'file', name: 'tax.ts', relPath: 'src/tax.ts' }
  const done = completeTrigger(document(quote, text('fix @ta')), mentionComposerNode(entry))
  expect(done.nodes.map(({ type }) => type)).toEqual(['quote', 'text', 'mention', 'text'])
  expect(composerDocumentProjectedText(done)).not.toContain('@ta ')
  // Without the blank behind it, it opens no list again.
  expect(detectComposerTrigger(composerTypedText(document(...done.nodes.slice(0, -1))))).toBeNull()
})

test('names that begin with the query come first', () => {
  const files = ['src/starter.ts', 'art/x.md', 'src/art.ts'].map((relPath) => ({
    ...{ type: 'file', relPath },
    name: relPath.split('/')[1] as string,
  }))
  // "art.ts" begins with the query, "starter.ts" holds it within the name, and "x.md" is found
  // through its folder alone.
  expect(filterAtResources(files, 'art', 5).map(({ name }) => name)).toEqual(['art.ts', 'starter.ts', 'x.md'])
  const commands = mergeMobileLocalSlashCommands([
    { kind: 'agent-builtin', name: 'Help' },
    { kind: 'agent-skill', name: 'pre-status' },
  ])
  // "Help" is dropped because the phone's "help" comes first and case is ignored; the skill keeps
  // its place behind the five local commands.
  expect(commands.map(({ name }) => name)).toEqual(['help', 'context', 'cost', 'pwd', 'status', 'pre-status'])
  expect(filterSlashCommands(commands, 'status', 5).map(({ name }) => name)).toEqual(['status', 'pre-status'])
})

// Blanks around the command are forgiven, but arguments or a capital letter leave the message to
// others.
test.each([
  [' /status ', 'status'],
  ['/status now', null],
  ['/Status', null],
])('%j is answered by the phone as %j', (words, name) => expect(parseMobileLocalSystemCommand(words)).toBe(name))

test('what the computer is told to do', () => {
  expect(parseMobileDesktopCommand('/goal  ship it ')).toEqual({ name: 'goal', args: 'ship it' })
  // The skill wins although its name is written with a capital.
  expect(parseMobileDesktopCommand('/learn', [{ kind: 'agent-skill', name: 'Learn' }])).toBeNull()
  expect(buildMobileSideChatDraft(document(text('/sidebar'))).nodes).toEqual([text('/sidebar')])
  expect(composerDocumentProjectedText(buildMobileSideChatDraft(document(text('  /side  hello'))))).toBe('hello')
  expect(buildLearnStartRequest('hub:team:my-skill fix tests', 's')).toMatchObject({
    ...{ sourceKind: 'hub', hubSlug: 'my-skill', hubCatalogScope: 'team', input: 'fix tests' },
  })
  // The capital letter cannot begin a slug, so the text is taken as free text.
  expect(buildLearnStartRequest('hub:Docs', 's').sourceKind).toBe('freetext')
  expect(buildLearnStartRequest(' ', 's').sourceKind).toBe('session')
  expect(buildLearnCardData({ errorMessage: '[LEARN_BUSY] wait' }).error).toBe('learn-busy')
})

test('a plugin takes over the whole message, quotes included', () => {
  const plugins = [
    plugin('Git Sync', 'sync'),
    plugin('Gist', 'gist'),
    plugin('Tools', 'log'),
    plugin('Off', 'gi', false),
  ]
  // The query is matched without regard to case. "Off" is missing although its command fits,
  // because it is switched off.
  expect(filterComposerPlugins(plugins, 'GI').map(({ manifest }) => manifest.name)).toEqual(['Git Sync', 'Gist'])
  const [sync, gist] = plugins as [never, never]
  const placed = placeComposerPlugin(document(quote, text('fix this $gi')), gist, plugins)
  // The command lands before the quote, and the typed "$gi" is gone from the end while the blank
  // before it stays.
  expect(placed.nodes).toMatchObject([{ text: expect.stringContaining('gist') }, quote, text('fix this ')])
  // "gist" is among the plugins, so its command is replaced and not pushed along; the blank behind
  // it serves again.
  const again = composerDocumentProjectedText(placeComposerPlugin(document(text('$gist fix')), sync, plugins))
  expect(again).toMatch(/^\S*sync fix$/)
  expect(appendComposerPluginTrigger(document(text('hello'))).nodes).toEqual([text('hello $')])
})
