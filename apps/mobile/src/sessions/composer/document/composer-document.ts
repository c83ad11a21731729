/*
 * Defines the composer's document as a list of nodes and turns entries of unknown shape into valid
 * ones. Normalising reads each entry field by field, rebuilds or drops it, and joins texts; a
 * stored document takes the same path after a check of its version. The nodes also give the
 * projected text, one string in which each node has a length, which may be zero. Editing and
 * selection offsets count in that string, so a change to the projection shifts them.
 */
import { asRecord, readFlag, readInteger, readName, readOneOf, readText, type UnknownRecord } from '@/lib/read-record'
import { parseSessionDeepLinkUrl } from '../../rich-text/links/session-links'
import type { ChatQuote } from '../quotes/chat-quotes'
import { boundAgentReferenceText } from '../references/agent-input-references'
import { parseProjectDeepLinkUrl, parseTodoReferenceHref } from '../references/reference-links'

export type ComposerMentionKind = 'file' | 'dir' | 'agent' | 'project' | 'todo'

export type ComposerNode =
  | { type: 'text'; text: string; slashCommand?: string }
  | { type: 'pasted-text'; text: string; display: string }
  | { type: 'mention'; kind: ComposerMentionKind; label: string; raw: string; href?: string; workingDir?: string }
  | ComposerSessionLink
  | { type: 'quote'; quote: ChatQuote }

export interface ComposerSessionLink {
  type: 'session-link'
  href: string
  label: string
  titled?: boolean
  messageClientId?: string
  agentText?: string
  agentTextTruncated?: true
}

/** What the user is writing. Never changed in place: views compare documents by identity. */
export interface ComposerDocument {
  readonly version: 1
  readonly nodes: readonly ComposerNode[]
}

export const emptyComposerDocument = (): ComposerDocument => ({ version: 1, nodes: [] })
export const textComposerDocument = (text: string): ComposerDocument =>
  normalizeComposerDocument({ version: 1, nodes: [{ type: 'text', text }] })

/** Drops what is damaged and joins neighbouring texts. */
export function normalizeComposerDocument({ nodes }: { version: 1; nodes: readonly unknown[] }): ComposerDocument {
  const normalized: ComposerNode[] = []
  for (const entry of nodes) {
    const record = asRecord(entry)
    const node = record && readNode(record)
    if (!node) continue
    const last = normalized.at(-1)
    // Two absent commands count as the same, so "a" and "b" become "ab", while a command beside
    // plain text stays a node of its own.
    if (node.type === 'text' && last?.type === 'text' && node.slashCommand === last.slashCommand)
      normalized[normalized.length - 1] = { ...last, text: last.text + node.text }
    else normalized.push(node)
  }
  return { version: 1, nodes: normalized }
}

export function parseStoredComposerDocument(value: unknown): ComposerDocument | null {
  const record = asRecord(value)
  // Another version gives null, but a list whose nodes are all damaged gives an empty document, so
  // a caller can tell the two apart.
  return record?.version === 1 && Array.isArray(record.nodes)
    ? normalizeComposerDocument({ version: 1, nodes: record.nodes })
    : null
}

function readNode(node: UnknownRecord): ComposerNode | null {
  const text = readName(node.text)
  switch (node.type) {
    case 'text':
      // The mark survives only when it equals the whole text; otherwise the words stay as plain
      // text.
      return text ? { type: 'text', text, ...(node.slashCommand === text && { slashCommand: text }) } : null
    case 'pasted-text': {
      const display = readName(node.display)
      return text && display ? { type: 'pasted-text', text, display } : null
    }
    case 'quote': {
      const quote = readQuote(asRecord(node.quote))
      return quote && { type: 'quote', quote }
    }
    case 'mention':
      return readMention(node)
    case 'session-link':
      return readSessionLink(node)
    default:
      return null
  }
}

function readQuote(quote: UnknownRecord | null): ChatQuote | null {
  const text = readName(quote?.text)
  if (!quote || !text) return null
  const { sourcePath, startLine, endLine } = quote
  if (sourcePath !== undefined && typeof sourcePath !== 'string') return null
  // Undefined stands for an absent field and null for one that can't be read, so the two must not
  // be merged. The end may not lie before the start: 5 to 2 drops the quote.
  const start = startLine === undefined ? undefined : readInteger(startLine, 1)
  const end = endLine === undefined ? undefined : readInteger(endLine, start ?? 1)
  // A start needs a file to count in, and the next check asks a start of every end.
  if (start === null || end === null || (start !== undefined && !sourcePath)) return null
  if (end !== undefined && start === undefined) return null
  return {
    text,
    ...(sourcePath !== undefined && { sourcePath }),
    ...(start !== undefined && { startLine: start }),
    ...(end !== undefined && { endLine: end }),
  }
}

function readMention(node: UnknownRecord): ComposerNode | null {
  const kind = readOneOf(node.kind, ['file', 'dir', 'agent', 'project', 'todo'])
  const raw = readName(node.raw)
  const label = readName(node.label)
  if (!kind || !raw || !label) return null
  const mention = { type: 'mention', kind, label, raw } as const
  if (kind === 'todo') {
    const href = readName(node.href)
    return href && parseTodoReferenceHref(href) ? { ...mention, href } : null
  }
  // Files, folders and agents end here, without an href even if the stored node had one.
  if (kind !== 'project') return mention
  // The last "](" counts, so a label may hold one too. With the label Garden the cut begins at
  // index 9 and leaves out the closing bracket.
  const inRaw = raw.startsWith('[') && raw.endsWith(')') ? raw.slice(raw.lastIndexOf('](') + 2, -1) : raw
  const href = readName(node.href) ?? inRaw
  const project = parseProjectDeepLinkUrl(href)
  // The folder is read from the link again; a stored workingDir is not consulted.
  return project && { ...mention, href, workingDir: project.workingDir }
}

function readSessionLink(node: UnknownRecord): ComposerNode | null {
  const href = readName(node.href)
  const label = readName(node.label)
  const { titled, agentTextTruncated, messageClientId, agentText } = node
  // An absent field is fine, but one of the wrong kind drops the whole link. The casts below rest
  // on these checks.
  const flags = [titled, agentTextTruncated].every((flag) => flag === undefined || readFlag(flag) !== null)
  const texts = [messageClientId, agentText].every((text) => text === undefined || readText(text) !== null)
  if (!href || !label || !flags || !texts || !parseSessionDeepLinkUrl(href)) return null
  return sessionLinkComposerNode({
    href,
    label,
    titled: titled as boolean | undefined,
    agentText: agentText as string | undefined,
    agentTextTruncated: agentTextTruncated === true,
  })
}

/** Only the link itself says whether it names a message. */
export function sessionLinkComposerNode(link: {
  href: string
  label: string
  titled?: boolean
  agentText?: string
  agentTextTruncated?: boolean
}): ComposerSessionLink {
  const { href, label, titled } = link
  const messageClientId = parseSessionDeepLinkUrl(href)?.messageClientId
  const bound = boundAgentReferenceText(link.agentText ?? '')
  // The flag that came in has to stay: a text cut before can fit the bound now and would pass for
  // whole.
  const isCut = link.agentTextTruncated || bound.truncated
  return {
    type: 'session-link',
    href,
    label,
    ...(titled !== undefined && { titled }),
    ...(messageClientId && { messageClientId }),
    ...(bound.text && { agentText: bound.text }),
    ...(isCut && { agentTextTruncated: true }),
  }
}

export const sanitizeComposerLinkLabel = (label: string): string =>
  label.replace(/[[\]]/g, ' ').replaceAll('@', '＠').replace(/\s+/g, ' ').trim()

/** What the text field shows of a node; quotes stand apart from the text. */
export function composerNodeProjectedText(node: ComposerNode): string {
  switch (node.type) {
    case 'text':
    case 'pasted-text':
      return node.text
    case 'mention':
      return node.raw
    case 'quote':
      return ''
    case 'session-link': {
      // A link to a message shows its bare href even when titled, and so does a link whose label
      // has nothing left after cleaning.
      const label = node.titled && !node.messageClientId ? sanitizeComposerLinkLabel(node.label) : ''
      return label ? `[${label}](${node.href})` : node.href
    }
  }
}
export const composerDocumentProjectedText = ({ nodes }: ComposerDocument): string =>
  nodes.map(composerNodeProjectedText).join('')

/**
 * Blank text alone is no content, yet a paste of blanks is, and a quote counts although it
 * projects to nothing.
 */
export const composerDocumentHasContent = ({ nodes }: ComposerDocument): boolean =>
  nodes.some(
    (node) =>
      node.type === 'quote' ||
      (node.type === 'pasted-text' ? node.text !== '' : composerNodeProjectedText(node).trim() !== ''),
  )

/** Normalised nodes hold their fields in one order, and only those that are set. */
export function composerDocumentsEqual(a: ComposerDocument, b: ComposerDocument): boolean {
  return a === b || JSON.stringify(normalizeComposerDocument(a)) === JSON.stringify(normalizeComposerDocument(b))
}
