/*
 * Reads a rich block's source with its saved values as a document at rest, and writes such blocks
 * out as text or lists their videos. The document's own children function decides what is visible.
 * The text, the video list and the picture layout all walk the tree through it, so they agree on
 * what is hidden. Titles and the palette are shared with that layout.
 */
import { splitRichAnswer } from 'tamber-shared/conversation/rich-answer-segments'
import { richChart } from '../../rich-text/rich-answers/rich-answer-charts'
import type { RichDocumentSnapshot, RichNode } from '../../rich-text/rich-answers/rich-answer-nodes'
import { parseRichAnswer } from '../../rich-text/rich-answers/rich-answer-stream'
import { type RichPalette, richVector } from '../../rich-text/rich-answers/rich-answer-style'
import { richMarkdown } from '../../rich-text/rich-answers/rich-answer-text'
import {
  type RichValue,
  type RichValues,
  richLabel,
  richOptions,
  richResolvedValues,
  richSlot,
  richString,
} from '../../rich-text/rich-answers/rich-answer-values'
import type { ConversationShareMessage } from '../records/share-message'
import type { ConversationShareColors } from './shapes'

/** A rich block as it stands now, without anything that can be pressed. */
export interface ShareRichDocument {
  doc: RichDocumentSnapshot
  values: RichValues
  /** What of a node can be seen: of tabs one, of closed details nothing. */
  children(node: RichNode): readonly string[]
}

export function shareRichDocument(source: string, saved?: Readonly<Record<string, RichValue>>): ShareRichDocument {
  const doc = parseRichAnswer(source)
  // Values come from the parsed document together with the saved ones. With nothing saved the map
  // is empty and the document stands by itself.
  const values = richResolvedValues(doc, new Map(Object.entries(saved ?? {})))
  return {
    ...{ doc, values },
    // Any walk has to go through here and not through the node's own list, or it would reach
    // closed details and hidden tabs.
    children(node) {
      const value = values.get(richSlot(node))
      if (node.kind === 'details') return value ? node.children : []
      if (node.kind !== 'tabs') return node.children
      // Ids are strings, so the value is compared as one. If it names no tab, the first one is
      // shown, and tabs without children give an empty list.
      const shown = node.children.find((id) => id === String(value)) ?? node.children[0]
      return shown === undefined ? [] : [shown]
    },
  }
}

/**
 * Without colors all entries are `currentColor`, which is enough for a caller that reads just the
 * words of a drawing. Status colors that are not set fall back to the primary one.
 */
export function sharePalette(colors?: ConversationShareColors): RichPalette {
  const primary = colors?.textPrimary ?? 'currentColor'
  return {
    primary,
    secondary: colors?.textSecondary ?? 'currentColor',
    tertiary: colors?.textTertiary ?? 'currentColor',
    border: colors?.border ?? 'currentColor',
    success: colors?.success ?? primary,
    warning: colors?.warning ?? primary,
    danger: colors?.danger ?? primary,
  }
}

export const shareRichTitle = (node: RichNode): string =>
  richString(node, 'label') || (node.kind === 'icon' ? richString(node, 'name') : '')

/**
 * Empty texts are left out first, so a node that says nothing adds no separator.
 */
const joined = (texts: readonly string[], separator: string) => texts.filter(Boolean).join(separator)

function baseText(node: RichNode, values: RichValues): string {
  const markdown = richMarkdown(node)
  // The test is for null and not for emptiness: a node with empty markdown says nothing and
  // doesn't go on to the cases below.
  if (markdown !== null) return markdown
  switch (node.kind) {
    case 'stat':
      return `${richString(node, 'label')}: ${richLabel(node, values)}`
    case 'text':
    case 'heading':
      return richLabel(node, values)
    case 'chart':
      return [
        richString(node, 'label'),
        ...richChart(node, values).map(({ label, value }) => `${label}: ${value}`),
      ].join('\n')
    default:
      return joined([shareRichTitle(node), richString(node, 'text'), richString(node, 'alt')], '\n')
  }
}

/** What a node says by itself, with the value that stands in it. */
export function richEntryText(node: RichNode, values: RichValues): string {
  const base = baseText(node, values)
  const value = values.get(richSlot(node))
  switch (node.kind) {
    case 'svg':
      // Words inside a drawing are read too, so they are part of the text that is searched. Shapes
      // without a text leave an empty line.
      return [base, ...richVector(node, sharePalette()).shapes.map(({ text }) => text ?? '')].join('\n')
    case 'select':
      // Shows what the reader sees and not the stored value: with `b` chosen and an option `b`
      // labelled `Large`, the base `Size` gives `Size: Large`. A value without an option is shown
      // as it is.
      return `${base}: ${richOptions(node).find((option) => option.value === value)?.label ?? value ?? ''}`
    case 'input':
    case 'range':
    case 'check':
      return `${base}: ${value ?? ''}${richString(node, 'suffix')}`
    default:
      return base
  }
}

/**
 * Writes the node's own text, then its caption, then its visible children, in the order of the
 * picture. An id without a node gives an empty text, which its parent leaves out.
 */
function nodeText(id: string, document: ShareRichDocument): string {
  const node = document.doc.nodes.get(id)
  if (!node) return ''
  const children = document.children(node).map((child) => nodeText(child, document))
  return joined([richEntryText(node, document.values), richString(node, 'caption'), ...children], '\n\n')
}

type Answer = Pick<ConversationShareMessage, 'kind' | 'richValues'>

/** A text of a message with its rich blocks written out: what is looked through for secrets and pictures. */
export function conversationShareReadableBody({ kind, richValues }: Answer, text: string): string {
  // Matches the rule in the layout: in other kinds of message a rich block is ordinary text and
  // stays as written.
  if (kind !== 'assistant') return text
  return splitRichAnswer(text)
    .map((segment) => {
      if (segment.kind === 'markdown') return segment.source
      const document = shareRichDocument(segment.source, richValues?.[segment.key])
      return document.doc.roots.map((id) => nodeText(id, document)).join('\n\n')
    })
    .join('\n\n')
}

/** The films that can be seen in a text, in their order. */
export function conversationShareVideoSources({ kind, richValues }: Answer, text: string): string[] {
  if (kind !== 'assistant') return []
  const sources: string[] = []
  for (const segment of splitRichAnswer(text)) {
    if (segment.kind !== 'rich') continue
    const document = shareRichDocument(segment.source, richValues?.[segment.key])
    // Adds a video before going down to the children, which gives the order of the document. A
    // video that is in the text twice is listed twice.
    const visit = (id: string) => {
      const node = document.doc.nodes.get(id)
      if (!node) return
      if (node.kind === 'video') sources.push(richString(node, 'src'))
      document.children(node).forEach(visit)
    }
    document.doc.roots.forEach(visit)
  }
  return sources
}
