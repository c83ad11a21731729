/*
 * Rewrites an answer that mixes markdown with rich blocks, as plain markdown, as a shorter rich
 * answer, or as the set of media it points to. All three split the text first, pass markdown
 * through or skip it, and parse each rich block on its own. For text, flatten walks the node tree
 * from the roots with values resolved from that block's defaults. The parsed documents are read
 * and not changed.
 */
import { RICH_ANSWER_LANGUAGE, splitRichAnswer } from 'tamber-shared/conversation/rich-answer-segments'
import { richChart } from './rich-answer-charts'
import type { RichDocumentSnapshot, RichNode } from './rich-answer-nodes'
import { isMediaKind } from './rich-answer-nodes'
import { parseRichAnswer } from './rich-answer-stream'
import { type RichValues, richLabel, richResolvedValues, richSlot, richString } from './rich-answer-values'

/**
 * The fence has one backtick more than the longest run in the text, and at least three, so the
 * text cannot close it early. A run of five gives a fence of six.
 */
function fenced(text: string, info: string): string {
  const longest = Math.max(0, ...Array.from(text.matchAll(/`+/g), ([run]) => run.length))
  const fence = '`'.repeat(Math.max(3, longest + 1))
  return `${fence}${info}\n${text}\n${fence}`
}

/** A node as markdown, or null for a kind that has no such form. */
export function richMarkdown(node: RichNode): string | null {
  const text = richString(node, 'text')
  switch (node.kind) {
    case 'markdown':
      return text
    case 'code':
      // The language follows the opening fence, where a backtick or line break would spoil the
      // fence, so only letters, digits and _ + - stay.
      return fenced(text, richString(node, 'language').replace(/[^\p{L}\p{N}_+-]/gu, ''))
    case 'diagram':
      return fenced(text, 'mermaid')
    case 'math':
      return `$$\n${text}\n$$`
    case 'image':
    case 'video':
    case 'audio': {
      const source = richString(node, 'src').replace(/[\n\r<>]/g, '')
      // An empty source returns empty text, not null, so flatten still treats the node as markdown
      // and writes its caption. The angle brackets let an address contain spaces, which is why
      // brackets and line breaks are taken out of it above.
      return source && `![${richString(node, 'alt').replace(/[[\]\\\n\r]/g, '')}](<${source}>)`
    }
    default:
      return null
  }
}

const MEDIA_SOURCE =
  /^(?:https?|file|zqt-file|zqt-image|zqt-video|zqt-audio|zephyn-media|zephyn-remote-media)(?=:\/\/)/i

/** Where a picture, film or sound comes from: a web or app address, or a path on the computer. */
export function richMediaSource(node: RichNode): string | null {
  const source = richString(node, 'src').trim()
  if (!source || /[\n\r]/.test(source)) return null
  if (MEDIA_SOURCE.test(source)) return source.replace(MEDIA_SOURCE, (scheme) => scheme.toLowerCase())
  // A drive letter looks like a one-letter scheme, so 'C:\a.png' needs its own exception.
  // 'mailto:a' and 'data:...' are refused, and a text without a scheme counts as a path.
  const hasOtherScheme = /^[A-Za-z][\w+.-]*:/.test(source) && !/^[A-Za-z]:[\\/]/.test(source)
  return hasOtherScheme ? null : source
}

const joined = (texts: (string | null)[], separator: string) => texts.filter(Boolean).join(separator)

/**
 * The checks go from the markdown form, to children, to the kind. A node with children is thus
 * written as its label and its children, whatever its kind, and an id that is not in the document
 * gives empty text.
 */
function flatten(id: string, document: RichDocumentSnapshot, values: RichValues): string {
  const node = document.nodes.get(id)
  if (!node) return ''
  const label = richString(node, 'label')
  const markdown = richMarkdown(node)
  if (markdown !== null) {
    const caption = richString(node, 'caption')
    return caption ? `${markdown}\n${caption}` : markdown
  }
  if (node.children.length > 0) {
    return joined([label, ...node.children.map((child) => flatten(child, document, values))], '\n\n')
  }
  switch (node.kind) {
    case 'svg':
      return richString(node, 'label', richString(node, 'alt'))
    case 'heading':
      return `### ${richLabel(node, values)}`
    case 'icon':
      return joined([label, richString(node, 'text')], '\n')
    case 'text':
      return richLabel(node, values)
    case 'divider':
      return '---'
    case 'stat':
      return `${label}: ${richLabel(node, values)}`
    case 'chart':
      return [label, ...richChart(node, values).map((point) => `${point.label}: ${point.value}`)].join('\n')
    case 'check':
      return `${values.get(richSlot(node)) ? '☑' : '☐'} ${richString(node, 'label', richString(node, 'text'))}`
    // Kinds without a case of their own show what their slot holds. With no value there, the label
    // stands alone and 'undefined' is not printed.
    default: {
      const value = values.get(richSlot(node))
      return value === undefined ? label : `${label}: ${value}`
    }
  }
}

/** An answer as markdown alone, its rich blocks written out as text. */
export function richAnswerText(text: string): string {
  return splitRichAnswer(text)
    .map(({ kind, source }) => {
      if (kind === 'markdown') return source
      const document = parseRichAnswer(source)
      // Resolved once for each block, so slots of the same name in two blocks do not affect each
      // other.
      const values = richResolvedValues(document)
      return joined(
        document.roots.map((id) => flatten(id, document, values)),
        '\n\n',
      )
    })
    .join('\n\n')
}

/** An answer whose rich blocks are written anew: one line for each node that is there in the end. */
export function compactRichAnswer(text: string): string {
  return splitRichAnswer(text)
    .map(({ kind, source }) => {
      if (kind === 'markdown') return source
      const { nodes, roots } = parseRichAnswer(source)
      const lines: string[] = []
      // Writes a parent before its children, so that each parent exists when a line refers to it.
      // Nodes that no root leads to are left out. The sequence number is read before the push, so
      // it starts at 1, and JSON.stringify omits the undefined parent of a root.
      const write = (id: string, parent?: string) => {
        const node = nodes.get(id)
        if (!node) return
        const { props } = node
        lines.push(
          JSON.stringify({ version: 1, seq: lines.length + 1, op: 'create', id, kind: node.kind, parent, props }),
        )
        for (const child of node.children) write(child, id)
      }
      for (const id of roots) write(id)
      return `\`\`\`${RICH_ANSWER_LANGUAGE}\n${lines.join('\n')}\n\`\`\`\n`
    })
    .join('')
}

export function richAnswerMediaSources(text: string): Set<string> {
  // A set keeps a source used by several nodes once, at the place where it first appeared.
  const sources = new Set<string>()
  for (const { kind, source } of splitRichAnswer(text)) {
    if (kind !== 'rich') continue
    for (const node of parseRichAnswer(source).nodes.values()) {
      const media = isMediaKind(node.kind) ? richMediaSource(node) : null
      if (media) sources.add(media)
    }
  }
  return sources
}
