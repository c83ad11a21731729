/*
 * Rewrites a message as plain text and markdown pieces for places that can't draw rich blocks.
 * `botGroupBodyParts` splits a bot's message into segments, `richParts` parses each rich one and
 * walks its nodes, and `partsOf` puts a node into words. If a block can't be rendered faithfully,
 * its raw source is shown in its place.
 */
import { splitRichAnswer } from 'tamber-shared/conversation/rich-answer-segments'
import { richChart } from '@/sessions/rich-text/rich-answers/rich-answer-charts'
import { isMediaKind, type RichNode } from '@/sessions/rich-text/rich-answers/rich-answer-nodes'
import { parseRichAnswer } from '@/sessions/rich-text/rich-answers/rich-answer-stream'
import { richMarkdown, richMediaSource } from '@/sessions/rich-text/rich-answers/rich-answer-text'
import {
  type RichValues,
  richCalculationUnavailable,
  richLabel,
  richOptions,
  richResolvedValues,
  richString,
} from '@/sessions/rich-text/rich-answers/rich-answer-values'

export interface BotGroupBodyPart {
  kind: 'markdown' | 'text'
  content: string
}
/**
 * Shown for media that has no label, alternative text or caption, so the piece does not vanish.
 */
const SYMBOLS: Readonly<Record<string, string>> = { image: '🖼', video: '🎞', audio: '♪', svg: '◇' }
/**
 * Blank texts are dropped before joining, so a label without a value reads "Speed" and not "Speed:
 * ".
 */
const joined = (texts: readonly string[], separator: string) => texts.filter((text) => text.trim()).join(separator)
const text = (content: string): BotGroupBodyPart => ({ kind: 'text', content })
const markdown = (content: string): BotGroupBodyPart => ({ kind: 'markdown', content })

/** Files of computers can't be fetched by a group. */
function publicLink(node: RichNode): string {
  const source = richMediaSource(node)
  // A source that is not https gives an empty string, which `richParts` filters out later. The
  // angle brackets keep parentheses in the address from ending the markdown link early.
  return source && /^https:\/\//i.test(source) ? `[${source}](<${source}>)` : ''
}

function shownDefault(node: RichNode): string {
  const value = node.props.default
  // A select shows the label of its default option, since the stored value may mean little to a
  // reader.
  const option = node.kind === 'select' ? richOptions(node).find((one) => one.value === value) : undefined
  const isPlain = ['string', 'number', 'boolean'].includes(typeof value)
  const shown = option?.label ?? (isPlain ? String(value) : '')
  // The suffix is added when there is something to show: 5 with " km" gives "5 km", while a
  // missing default stays empty. False and 0 are shown, as they become text first.
  return shown && shown + richString(node, 'suffix')
}

function partsOf(node: RichNode, values: RichValues): BotGroupBodyPart[] {
  const label = richString(node, 'label')
  const caption = richString(node, 'caption')
  if (isMediaKind(node.kind) || node.kind === 'svg')
    return [
      text(joined([label, richString(node, 'alt'), caption], '\n') || (SYMBOLS[node.kind] ?? '')),
      markdown(publicLink(node)),
    ]
  const own = richMarkdown(node)
  // The test is for null, so a node whose own markdown is empty still ends here and does not reach
  // the switch.
  if (own !== null) return [markdown(own), text(caption)]
  switch (node.kind) {
    case 'text':
    case 'heading':
      return [text(richLabel(node, values))]
    case 'stat':
      return [text(joined([label, richLabel(node, values)], ': '))]
    case 'chart':
      return [text(joined([label, ...richChart(node, values).map((point) => `${point.label}: ${point.value}`)], '\n'))]
    case 'icon':
      return [text(joined([label, richString(node, 'text')], '\n'))]
    case 'divider':
      return [markdown('---')]
    default:
      return [text(joined([label, shownDefault(node)], ': '))]
  }
}

/** The pieces of a rich block; null when it can't be written out truthfully. */
function richParts(source: string): BotGroupBodyPart[] | null {
  const document = parseRichAnswer(source)
  // One issue is enough to give up the whole block; the caller then shows its source.
  if (document.issues > 0) return null
  const values = richResolvedValues(document)
  const nodes: RichNode[] = []
  // Walks depth first with a parent before its children, which gives the reading order. Ids
  // without a node are passed over.
  const visit = (id: string) => {
    const node = document.nodes.get(id)
    if (!node) return
    nodes.push(node)
    for (const child of node.children) visit(child)
  }
  for (const root of document.roots) visit(root)
  // A chart whose calculation is unavailable also rejects the whole block, rather than leaving a
  // silent gap among the other pieces.
  if (nodes.some((node) => node.kind === 'chart' && richCalculationUnavailable(node, values))) return null
  const parts = nodes.flatMap((node) => partsOf(node, values)).filter(({ content }) => content.trim())
  return parts.length > 0 ? parts : null
}

/** A message where rich blocks can't be drawn, such as in a picture of it. */
export function botGroupBodyParts(content: string, authorKind: string): BotGroupBodyPart[] {
  if (authorKind !== 'bot') return [markdown(content)]
  const segments = splitRichAnswer(content)
  return segments.flatMap(({ kind, key, source }, at) => {
    // `key` is used as the segment's offset in `content`, so the slice runs up to the next
    // segment. For the last one the end is undefined and the slice takes the rest.
    const raw = [markdown(content.slice(key, segments[at + 1]?.key))]
    return kind === 'markdown' ? raw : (richParts(source) ?? raw)
  })
}
