/*
 * Turns pasted plain text into composer nodes. A paste that counts as long becomes one node and
 * its links are not looked for; a shorter one is searched for session and project deep links, and
 * the nodes made from them are set between the stretches of text around them. The bounded entry
 * point refuses an oversized paste with null before any of this work starts, while an empty paste
 * gives an empty list.
 */
import { basenameRemotePath } from 'tamber-shared/remote-path'
import { allDeepLinkSchemes } from '@/auth/brand-identity'
import { parseSessionDeepLinkUrl } from '../../rich-text/links/session-links'
import { parseProjectDeepLinkUrl } from '../references/reference-links'
import {
  type ComposerNode,
  normalizeComposerDocument,
  sanitizeComposerLinkLabel,
  sessionLinkComposerNode,
} from './composer-document'

export const MOBILE_LONG_PASTE_LINE_THRESHOLD = 24
export const MOBILE_LONG_PASTE_CHAR_THRESHOLD = 4_000
export const MAX_PASTED_TEXT_CHARS = 4_000_000

/**
 * A final line break counts as one more line, since the split leaves an empty last piece: 'a\n'
 * gives 2.
 */
const countLines = (text: string) => (text === '' ? 0 : text.split('\n').length)

/** Whether a paste stands in the message as one piece. */
export const isLongComposerPaste = (text: string): boolean =>
  text.length >= MOBILE_LONG_PASTE_CHAR_THRESHOLD || countLines(text) >= MOBILE_LONG_PASTE_LINE_THRESHOLD

export function pastedTextComposerNode(text: string): ComposerNode {
  const lines = countLines(text)
  return { type: 'pasted-text', text, display: `Pasted text (${lines} ${lines === 1 ? 'line' : 'lines'})` }
}

interface Link {
  start: number
  end: number
  href: string
  label: string | null
}

const shortId = (id: string) => id.slice(0, 8)

/** Links to tasks and projects, with the names that Markdown gave them. */
function findLinks(text: string): Link[] {
  // The target stops at blanks, quotes, angle brackets and parentheses, so in Markdown it ends
  // before the closing parenthesis.
  const link = `(?:${allDeepLinkSchemes().join('|')})://(?:session|project)/[^\\s<>()"'\`]+`
  const labelled = [...text.matchAll(new RegExp(`\\[((?:\\\\.|[^\\[\\]\\\\])*)\\]\\((${link})\\)`, 'gi'))].map(
    (match) => {
      const [whole, label = '', href = ''] = match
      // Escaped brackets in the label lose their backslash. A label that is blank or merely
      // repeats the address counts as no name.
      const name = label.replace(/\\([[\]])/g, '$1').trim()
      return { start: match.index, end: match.index + whole.length, href, label: name && name !== href ? name : null }
    },
  )
  const bare = [...text.matchAll(new RegExp(link, 'gi'))].map((match) => {
    // Punctuation at the end belongs to the sentence: a link followed by '.' ends before the dot,
    // which stays text.
    const href = match[0].replace(/[.,;:!?]+$/, '')
    return { start: match.index, end: match.index + href.length, href, label: null }
  })
  // Every labelled link is found a second time as a bare one, at a later start. Sorting by start,
  // longer first, lets the caller meet the labelled form first.
  return [...labelled, ...bare].sort((a, b) => a.start - b.start || b.end - a.end)
}

function linkNode({ href, label }: Link): ComposerNode | null {
  const name = label ? sanitizeComposerLinkLabel(label) : ''
  const session = parseSessionDeepLinkUrl(href)
  // A link to a message shows the first 8 characters of its message id, even when Markdown gave it
  // a name.
  if (session?.messageClientId)
    return sessionLinkComposerNode({ href, label: shortId(session.messageClientId), titled: false })
  if (session) return sessionLinkComposerNode({ href, label: name || shortId(session.sessionId), titled: name !== '' })
  const project = parseProjectDeepLinkUrl(href)
  if (!project) return null
  const { workingDir } = project
  const raw = name ? `[${name}](${href})` : href
  return {
    type: 'mention',
    kind: 'project',
    label: name || basenameRemotePath(workingDir) || workingDir,
    raw,
    href,
    workingDir,
  }
}

/** What pasted text becomes: one piece when it is long, else text in which links are pieces. */
export function composerNodesForPlainTextPaste(text: string): readonly ComposerNode[] {
  if (text === '') return []
  if (isLongComposerPaste(text)) return [pastedTextComposerNode(text)]
  const nodes: ComposerNode[] = []
  let at = 0
  for (const link of findLinks(text)) {
    // Skips the bare match inside a labelled link that has already been taken.
    if (link.start < at) continue
    const { start, end } = link
    // A link that neither parser accepts goes back in as the text it was, Markdown included.
    nodes.push(
      { type: 'text', text: text.slice(at, start) },
      linkNode(link) ?? { type: 'text', text: text.slice(start, end) },
    )
    at = end
  }
  nodes.push({ type: 'text', text: text.slice(at) })
  return normalizeComposerDocument({ version: 1, nodes }).nodes
}

/** Null for more than anybody would paste on purpose. */
export const composerNodesForBoundedPlainTextPaste = (text: string): readonly ComposerNode[] | null =>
  text.length > MAX_PASTED_TEXT_CHARS ? null : composerNodesForPlainTextPaste(text)
