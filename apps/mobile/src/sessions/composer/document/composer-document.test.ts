/*
 * Sends documents through the serializer and back, and feeds damaged nodes to the normaliser. The
 * round trip has to hold twice: the piece comes back equal, and serializing the result again gives
 * the same message.
 */
import { describe, expect, test } from 'vitest'
import { type ComposerNode, composerDocumentsEqual, normalizeComposerDocument } from './composer-document'
import { composerDocumentFromSerializedMessage, serializeComposerDocument } from './serialized-composer-message'

/**
 * Takes unknown, so the cases can pass nodes that the types would forbid.
 */
const documentOf = (...nodes: unknown[]) => normalizeComposerDocument({ version: 1, nodes })
const text = (value: string) => ({ type: 'text', text: value })
const href = 'zephyn://session/s1?message=m1'

const PIECES: Record<string, ComposerNode> = {
  paste: { type: 'pasted-text', text: 'a\nb', display: 'Pasted text (2 lines)' },
  command: { type: 'text', text: '/plan', slashCommand: '/plan' },
  quote: { type: 'quote', quote: { text: 'said\n\nbefore', sourcePath: 'src/a.ts', startLine: 3, endLine: 5 } },
  message: { type: 'session-link', href, label: 'Hello', titled: true, messageClientId: 'm1', agentText: 'Hello' },
  todo: { type: 'mention', kind: 'todo', label: 'Water', raw: '@Water', href: 'zephyn://bot-todo/b1/t1' },
  project: {
    type: 'mention',
    kind: 'project',
    label: 'Garden',
    raw: '[Garden](zephyn://project/%2Fhome)',
    href: 'zephyn://project/%2Fhome',
    workingDir: '/home',
  },
}

test.each(Object.entries(PIECES))('%s is one piece again after it was sent', (_name, piece) => {
  const document = documentOf(text('  before '), piece, text(' after '))
  const sent = serializeComposerDocument(document)
  const back = composerDocumentFromSerializedMessage(sent.text, sent)
  // A command is itself a text, so the search by type finds nothing for it. It stands at index 1,
  // because a command is not joined with the plain text before it.
  expect(back.nodes.find(({ type }) => type === piece.type && type !== 'text') ?? back.nodes[1]).toEqual(piece)
  expect(serializeComposerDocument(back)).toEqual(sent)
})

describe('what is damaged is dropped or mended', () => {
  // Each row gives the damaged node and what is left of it: an empty list where the node is
  // dropped, or the node without the field that does not hold.
  test.each<[string, unknown, unknown[]]>([
    ['a line without a file', { type: 'quote', quote: { text: 'q', startLine: 3 } }, []],
    [
      'a range that ends before it begins',
      { type: 'quote', quote: { text: 'q', sourcePath: 'a', startLine: 5, endLine: 2 } },
      [],
    ],
    ['a command that is not its text', { ...text('/plan now'), slashCommand: '/plan' }, [text('/plan now')]],
    ['a link to nowhere', { type: 'session-link', href: 'https://example.com', label: 'x' }, []],
    [
      'a message that the link does not name',
      { type: 'session-link', href: 'zephyn://session/s1', label: 'x', messageClientId: 'm' },
      [{ type: 'session-link', href: 'zephyn://session/s1', label: 'x' }],
    ],
  ])('%s', (_name, node, expected) => expect(documentOf(node).nodes).toEqual(expected))

  test('neighbouring texts are one, and an absent field equals only an absent one', () => {
    expect(documentOf(text('a'), text('b')).nodes).toEqual([text('ab')])
    const link = { type: 'session-link', href: 'zephyn://session/s1', label: 'x' }
    // A titled that is false is still set, so it stays in the normalised node and makes the two
    // differ.
    expect(composerDocumentsEqual(documentOf(link), documentOf({ ...link, titled: false }))).toBe(false)
  })
})
