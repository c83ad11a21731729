/*
 * Converts a composer document into one text with ranges, and such a text back into a document. On
 * the way out, nodes are joined and each special stretch is recorded by its offsets, which are
 * then corrected for the trimming of the text. On the way back, the text is divided by quotes
 * first, then by references, and what lies between those by pastes and slash commands. Both
 * directions normalize the document. Older drafts, kept as a text and a list of quotes, are
 * brought into the same form.
 */
import { parseSessionDeepLinkUrl } from '../../rich-text/links/session-links'
import { formatQuoteForSend } from '../quotes/chat-quote-format'
import { type ChatQuote, parseChatQuoteSegments } from '../quotes/chat-quotes'
import type { AgentInputReference } from '../references/agent-input-references'
import { parseTodoReferenceHref } from '../references/reference-links'
import {
  type ComposerDocument,
  type ComposerNode,
  composerNodeProjectedText,
  normalizeComposerDocument,
  sessionLinkComposerNode,
} from './composer-document'
import { buildSentInlineTokens, locateChatQuoteTextSegmentStarts, projectSentRanges } from './sent-inline-tokens'
import type { SentPastedTextRange, SentTextRange } from './sent-text-ranges'

/** A message as it travels: one text, and which stretches of it are more than text. */
export interface SerializedComposerMessage {
  /**
   * All ranges below count from the start of this trimmed text, with the end excluded.
   */
  text: string
  quotesEncoded: boolean
  agentReferences: AgentInputReference[]
  pastedTextRanges: SentPastedTextRange[]
  slashCommandRanges: SentTextRange[]
}

export function serializeComposerDocument(document: ComposerDocument): SerializedComposerMessage {
  let joined = ''
  let previous: ComposerNode | null = null
  const references: AgentInputReference[] = []
  const pasted: SentPastedTextRange[] = []
  const slash: SentTextRange[] = []
  const { nodes } = normalizeComposerDocument(document)
  for (const node of nodes) {
    const wire = node.type === 'quote' ? formatQuoteForSend(node.quote) : composerNodeProjectedText(node)
    // A node without text is passed over before `previous` is set, so it has no influence on the
    // blank lines around quotes.
    if (wire === '') continue
    // A quote gets a blank line on each side that has a neighbour, also between two quotes; other
    // nodes follow each other directly.
    if (previous && (previous.type === 'quote' || node.type === 'quote')) joined += '\n\n'
    previous = node
    // Taken after the blank line was added, so the range covers the node's own text only.
    const range = { start: joined.length, end: joined.length + wire.length }
    joined += wire
    const reference = referenceOf(node)
    if (reference) references.push({ ...reference, ...range } as AgentInputReference)
    else if (node.type === 'pasted-text') pasted.push({ ...range, display: node.display })
    else if (node.type === 'text' && node.slashCommand) slash.push(range)
  }
  // Trimming moves every offset. For '  /plan ' the lead is 2, and the range 2 to 7 becomes 0 to
  // 5. Ranges that reach into the removed blanks are clamped, and those with nothing left are
  // dropped.
  const lead = joined.length - joined.trimStart().length
  const text = joined.trim()
  const moved = <Range extends SentTextRange>(ranges: readonly Range[]) =>
    ranges
      .map((range) => ({
        ...range,
        start: Math.max(0, range.start - lead),
        end: Math.min(text.length, range.end - lead),
      }))
      .filter(({ start, end }) => start < end)
  return {
    text,
    quotesEncoded: nodes.some(({ type }) => type === 'quote'),
    agentReferences: moved(references),
    pastedTextRanges: moved(pasted),
    slashCommandRanges: moved(slash),
  }
}

/**
 * Gives what a node refers to, without its place in the text, which the caller adds. Null means
 * that the node travels as text alone, as a session link does when its address cannot be parsed.
 */
function referenceOf(node: ComposerNode): object | null {
  if (node.type === 'session-link') {
    const { href, label, titled, agentText, agentTextTruncated } = node
    const link = parseSessionDeepLinkUrl(href)
    if (!link) return null
    const { sessionId, messageClientId } = link
    // The title is sent only if the link has a real one, so that a shortened id standing in as
    // label does not come back as a title.
    if (!messageClientId) return { kind: 'session', href, sessionId, ...(titled && { title: label }) }
    const text = agentText && { text: agentText }
    return {
      kind: 'message',
      href,
      sessionId,
      messageClientId,
      ...text,
      ...(agentTextTruncated && { truncated: true }),
    }
  }
  if (node.type !== 'mention' || !node.href) return null
  const { kind, href, label, workingDir } = node
  if (kind === 'project' && workingDir) return { kind, href, name: label, workingDir }
  const todo = kind === 'todo' ? parseTodoReferenceHref(href) : null
  return todo && { kind, href, ...todo, title: label }
}

/**
 * Each field may be missing. Unless `quotesEncoded` is true, the text is not searched for quotes
 * and is read as one text segment.
 */
export interface SentMessageMetadata {
  quotesEncoded?: boolean
  agentReferences?: readonly AgentInputReference[]
  pastedTextRanges?: readonly SentPastedTextRange[]
  slashCommandRanges?: readonly SentTextRange[]
}

/** A sent text as something that can be edited again, its pieces whole. */
export function composerDocumentFromSerializedMessage(
  text: string,
  metadata: SentMessageMetadata = {},
): ComposerDocument {
  const { quotesEncoded, agentReferences = [], pastedTextRanges = [], slashCommandRanges = [] } = metadata
  const segments = quotesEncoded === true ? parseChatQuoteSegments(text) : [{ kind: 'text' as const, text }]
  const starts = locateChatQuoteTextSegmentStarts(text, segments)
  const nodes: ComposerNode[] = []
  for (const [at, segment] of segments.entries()) {
    if (segment.kind === 'quote') {
      nodes.push({ type: 'quote', quote: segment.quote })
      continue
    }
    // Null when the segment was not located; then no reference, paste or command is restored in it
    // and its text stays plain.
    const start = starts[at] ?? null
    const { length } = segment.text
    const pasted = projectSentRanges(pastedTextRanges, start, length)
    const slash = projectSentRanges(slashCommandRanges, start, length)
    // Adds the nodes for a stretch between references. The ranges already count from the segment's
    // start and are shifted once more, to count from `from`; one that reaches into a reference is
    // left out.
    const plain = (from: number, to: number) => {
      const tokens = buildSentInlineTokens(
        segment.text.slice(from, to),
        projectSentRanges(pasted, from, to - from),
        projectSentRanges(slash, from, to - from),
      )
      for (const token of tokens) {
        if (token.kind === 'pasted') nodes.push({ type: 'pasted-text', text: token.text, display: token.display })
        else if (token.kind === 'slash') nodes.push({ type: 'text', text: token.text, slashCommand: token.text })
        else if (token.kind === 'text') nodes.push({ type: 'text', text: token.text })
      }
    }
    let from = 0
    // `from` follows the end of the last reference, so the references have to be in text order and
    // must not overlap. Serializing produces them in that order.
    for (const reference of projectSentRanges(agentReferences, start, length)) {
      plain(from, reference.start)
      nodes.push(nodeOf(reference, segment.text.slice(reference.start, reference.end)))
      from = reference.end
    }
    plain(from, length)
  }
  return normalizeComposerDocument({ version: 1, nodes })
}

const LABEL_LENGTH = 240

function nodeOf(reference: AgentInputReference, raw: string): ComposerNode {
  const { kind, href, title, name, sessionId, messageClientId, workingDir, truncated } =
    reference as AgentInputReference & Record<string, string>
  if (kind === 'message') {
    // The full text is kept on the node, while the label is that text on one line. Without a text
    // the message id serves as label and the link counts as untitled.
    const agentText = String(reference.text ?? '')
    const line = (agentText || messageClientId || '').replace(/\s+/g, ' ').trim()
    // The ellipsis is within the limit: 300 characters become 239 and the ellipsis.
    const label = line.length > LABEL_LENGTH ? `${line.slice(0, LABEL_LENGTH - 1)}…` : line
    return sessionLinkComposerNode({
      href,
      label,
      titled: agentText !== '',
      agentText,
      agentTextTruncated: Boolean(truncated),
    })
  }
  if (kind === 'session')
    return sessionLinkComposerNode({ href, label: title || sessionId || '', titled: Boolean(title) })
  if (kind === 'project') return { type: 'mention', kind, label: name ?? '', raw, href, workingDir }
  if (kind === 'todo') return { type: 'mention', kind, label: title ?? '', raw, href }
  // Any other kind keeps its stretch as plain text, so nothing of the message is lost.
  return { type: 'text', text: raw }
}

/** A text of which only its quotes are known. */
export const composerDocumentFromEncodedMessage = (text: string): ComposerDocument =>
  composerDocumentFromSerializedMessage(text, { quotesEncoded: true })

/** A draft that was kept as text and quotes: in their order where that is known, else the quotes first. */
export function migrateLegacyComposerDraft(
  text: string,
  quotes: readonly ChatQuote[],
  encodedBody?: string,
): ComposerDocument {
  // The encoded body holds both text and quotes, so the separate values are not added to it.
  // Without quotes it is ignored and `text` alone is used.
  if (encodedBody && quotes.length > 0) return composerDocumentFromEncodedMessage(encodedBody)
  const nodes = quotes.map((quote): ComposerNode => ({ type: 'quote', quote }))
  return normalizeComposerDocument({ version: 1, nodes: [...nodes, { type: 'text', text }] })
}
