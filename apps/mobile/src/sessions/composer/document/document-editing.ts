/*
 * Makes new documents out of old ones, from single nodes added or removed to typed edits,
 * dictation and loaded references. Changed documents go through the normaliser, so nodes can merge
 * and an index taken before an edit may not fit after it. Typing and dictation are both reduced to
 * one replaced stretch of the projected text. Where nothing changes, several paths hand back the
 * very document they got, which matters to views that compare by identity.
 */
import { serializeAtResource } from 'tamber-shared/composer'
import type { ChatQuote } from '../quotes/chat-quotes'
import {
  type ComposerDocument,
  type ComposerNode,
  composerDocumentProjectedText,
  composerNodeProjectedText,
  emptyComposerDocument,
  normalizeComposerDocument,
  sessionLinkComposerNode,
} from './composer-document'

type Nodes = readonly ComposerNode[]
const documentOf = (...parts: Nodes[]): ComposerDocument =>
  normalizeComposerDocument({ version: 1, nodes: parts.flat() })

export const appendComposerNode = ({ nodes }: ComposerDocument, node: ComposerNode): ComposerDocument =>
  documentOf(nodes, [node])

export const prependComposerNodes = ({ nodes }: ComposerDocument, before: Nodes): ComposerDocument =>
  documentOf(before, nodes)

export function removeComposerNode(document: ComposerDocument, index: number): ComposerDocument {
  if (!Number.isInteger(index) || index < 0 || index >= document.nodes.length) return document
  // Texts that were parted by the removed node join: "a", a mention and "b" become the single node
  // "ab".
  return documentOf(document.nodes.filter((_, at) => at !== index))
}

export const composerDocumentQuotes = ({ nodes }: ComposerDocument): ChatQuote[] =>
  nodes.flatMap((node) => (node.type === 'quote' ? node.quote : []))

/** One text in front of another, with a blank line between them. */
export function joinComposerDocuments(...documents: ComposerDocument[]): ComposerDocument {
  // Empty documents go first, so that they leave no stray blank lines between or before the
  // others.
  const filled = documents.filter(({ nodes }) => nodes.length > 0)
  return documentOf(
    ...filled.map(({ nodes }, at): Nodes => (at === 0 ? nodes : [{ type: 'text', text: '\n\n' }, ...nodes])),
  )
}

interface AtResource {
  type: string
  name?: string
  relPath: string
}

/** A file, folder or agent of the computer as one piece of the message. */
export function mentionComposerNode({ type, name, relPath }: AtResource): ComposerNode {
  const kind = type === 'dir' || type === 'agent' ? type : 'file'
  return { type: 'mention', kind, label: name || relPath, raw: serializeAtResource({ type: kind, relPath, name }) }
}
export const slashCommandTextNode = (name: string): ComposerNode => ({
  type: 'text',
  text: `/${name}`,
  slashCommand: `/${name}`,
})

/**
 * Counts the nodes that are not text, with the end left out: in text, quote, text, mention the
 * quote is 0 to 1 and the mention 1 to 2.
 */
export interface AtomRange {
  start: number
  end: number
}

/**
 * Puts nodes in the place of a stretch of the projected text. Pieces that the stretch touches go whole; quotes take no
 * room in the text, so only `atomRange` says whether one is meant.
 */
export function replaceComposerTextRange(
  { nodes }: ComposerDocument,
  start: number,
  end: number,
  inserted: Nodes,
  atomRange?: AtomRange,
): ComposerDocument {
  // The ends may come in either order, and a negative one counts as 0: 7 and 3 give 3 to 7.
  const from = Math.max(0, Math.min(start, end))
  const to = Math.max(from, start, end)
  const before: ComposerNode[] = []
  const after: ComposerNode[] = []
  let position = 0
  let atom = 0
  for (const node of nodes) {
    const nodeStart = position
    position += composerNodeProjectedText(node).length
    const index = node.type === 'text' ? -1 : atom++
    // With an atomRange a quote is placed by its index among the pieces, since its position can't
    // tell it from the text around it. Without one, a quote at either edge of the stretch stays.
    if (node.type === 'quote' && atomRange) {
      if (index < atomRange.start) before.push(node)
      else if (index >= atomRange.end) after.push(node)
    } else if (position <= from) before.push(node)
    else if (nodeStart >= to) after.push(node)
    else if (node.type === 'text') {
      // One text can give both parts: "hello" with 1 to 3 replaced leaves "h" and "lo". A command
      // that is cut goes on as plain text.
      if (nodeStart < from) before.push({ type: 'text', text: node.text.slice(0, from - nodeStart) })
      if (position > to) after.push({ type: 'text', text: node.text.slice(to - nodeStart) })
    }
  }
  return documentOf(before, inserted, after)
}

function commonStart(a: string, b: string): number {
  const most = Math.min(a.length, b.length)
  let length = 0
  while (length < most && a[length] === b[length]) length++
  return length
}

/** The document after its projected text was edited as text. */
export function reconcileComposerProjectedText(document: ComposerDocument, text: string): ComposerDocument {
  if (text === '') return emptyComposerDocument()
  const old = composerDocumentProjectedText(document)
  if (text === old) return document
  const start = commonStart(old, text)
  let end = 0
  // The common end may not reach back into the common start. From "aa" to "aaa" the start takes 2,
  // so the end gets 0 and one "a" is inserted at 2; counted freely, the same letters would be used
  // twice.
  while (end < Math.min(old.length, text.length) - start && old.at(-1 - end) === text.at(-1 - end)) end++
  const changed = text.slice(start, text.length - end)
  return replaceComposerTextRange(document, start, old.length - end, changed ? [{ type: 'text', text: changed }] : [])
}

export interface VoiceDraftUpdate {
  /** The projected text as the dictation left it. */
  draft: string
  initialDocument: ComposerDocument
  initialSelection: { start: number; end: number; atomRange?: AtomRange }
  insertionEnd?: number
  replacement?: { start: number; end: number; text: string }
}

/** The document after another piece of dictation. */
export function reconcileComposerVoiceDraft(document: ComposerDocument, update: VoiceDraftUpdate): ComposerDocument {
  const { draft, initialDocument, initialSelection, insertionEnd, replacement } = update
  const textNodes = (text: string): ComposerNode[] => (text ? [{ type: 'text', text }] : [])
  if (replacement)
    return replaceComposerTextRange(document, replacement.start, replacement.end, textNodes(replacement.text))
  // The first selection fits only the very document it was taken from, and it alone can carry an
  // atomRange. After any other change the draft is compared as text.
  if (document !== initialDocument || insertionEnd === undefined) return reconcileComposerProjectedText(document, draft)
  const { start, end, atomRange } = initialSelection
  // In the draft "Hi there", a start of 3 and an insertionEnd of 8 insert "there".
  return replaceComposerTextRange(document, start, end, textNodes(draft.slice(start, insertionEnd)), atomRange)
}

/** What a linked message says. */
export interface LoadedReference {
  label: string
  agentText?: string
  agentTextTruncated?: boolean
}

export type LoadReference = (href: string) => Promise<LoadedReference | null>

/** Gives links to messages the text that they stand for, so that the agent reads it too. */
export async function hydrateComposerMessageReferenceBodies(
  document: ComposerDocument,
  load: LoadReference,
): Promise<ComposerDocument> {
  const isEmpty = (node: ComposerNode) => node.type === 'session-link' && !!node.messageClientId && !node.agentText
  // A set, so that a message linked twice is loaded once.
  const hrefs = new Set(document.nodes.flatMap((node) => (isEmpty(node) && 'href' in node ? [node.href] : [])))
  const loaded = new Map<string | undefined, LoadedReference>()
  await Promise.all(
    [...hrefs].map(async (href) => {
      // A link that fails to load stays as it was and doesn't stop the others.
      const reference = href ? await load(href).catch(() => null) : null
      if (reference) loaded.set(href, reference)
    }),
  )
  if (loaded.size === 0) return document
  return documentOf(
    document.nodes.map((node) => {
      const reference = node.type === 'session-link' && !node.agentText ? loaded.get(node.href) : undefined
      if (!reference || node.type !== 'session-link') return node
      const { label, agentText, agentTextTruncated } = reference
      return sessionLinkComposerNode({ href: node.href, label, titled: true, agentText, agentTextTruncated })
    }),
  )
}
