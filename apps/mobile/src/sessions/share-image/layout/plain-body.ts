/*
 * Flattens a message to an ordered list of texts and pictures, with formatting reduced to typed
 * characters. Each text has its rich blocks written out first, is then parsed as markdown, and its
 * blocks are appended to one shared list in which neighbouring texts merge. Masking comes after
 * that, over the joined text of the whole list, and when it changes something the list is rebuilt
 * from the masked text with the pictures put back between its pieces.
 */
import { redactSensitiveText } from '@/lib/redaction'
import { parseMobileMarkdown } from '../../rich-text/markdown/markdown-document'
import {
  type MobileMarkdownBlock,
  type MobileMarkdownInline,
  mobileMarkdownInlineHasMark,
} from '../../rich-text/markdown/markdown-model'
import type { ConversationShareMessage, ShareLoadedImage } from '../records/share-message'
import { inlineText } from './rich-body'
import { conversationShareReadableBody } from './rich-document'

/** A piece of a message whose text stands without any form. */
export type SharePlainPart = { text: string } | { image: ShareLoadedImage }
type Images = ReadonlyMap<string, ShareLoadedImage> | undefined

/**
 * Changes the given array and returns it. Two texts in a row become one new object in place of the
 * last, so part objects handed in by a caller keep their text.
 */
function add(parts: SharePlainPart[], ...added: SharePlainPart[]): SharePlainPart[] {
  for (const part of added) {
    const last = parts.at(-1)
    if (last && 'text' in last && 'text' in part) parts[parts.length - 1] = { text: last.text + part.text }
    else parts.push(part)
  }
  return parts
}

export function markdownInlineParts(inlines: readonly MobileMarkdownInline[], images: Images): SharePlainPart[] {
  const parts: SharePlainPart[] = []
  let isStruck = false
  for (const inline of inlines) {
    const image = inline.type === 'image' ? images?.get(inline.url) : undefined
    // A loaded picture counts as not struck, so the marks close before it and open again after it.
    // Neighbouring struck inlines share one pair: two of them, `a` and `b`, give `~~ab~~`.
    const strikes = !image && mobileMarkdownInlineHasMark(inline, 'strikethrough')
    if (strikes !== isStruck) add(parts, { text: '~~' })
    isStruck = strikes
    add(parts, image ? { image } : { text: inlineText(inline) })
  }
  return isStruck ? add(parts, { text: '~~' }) : parts
}

export function markdownBlockParts(block: MobileMarkdownBlock, images: Images): SharePlainPart[] {
  switch (block.type) {
    case 'code':
    case 'math':
    case 'mermaid':
      return [{ text: block.text }]
    case 'table': {
      const rows = [block.header, ...block.rows.map(({ cells }) => cells)]
      return rows.reduce<SharePlainPart[]>((parts, cells, row) => {
        if (row > 0) add(parts, { text: '\n' })
        for (const [at, cell] of cells.entries())
          add(parts, ...(at > 0 ? [{ text: ' | ' }] : []), ...markdownInlineParts(cell, images))
        return parts
      }, [])
    }
    case 'blockquote':
      // The pattern matches at the start of each line, so `a\nb` becomes `> a\n> b`. Text after a
      // picture is a part of its own and gets the mark as well.
      return markdownInlineParts(block.inlines, images).map((part) =>
        'text' in part ? { text: part.text.replace(/^/gm, '> ') } : part,
      )
    case 'list_item': {
      const { ordered, marker, checked, inlines } = block
      const box = checked === undefined ? marker : `${ordered ? `${marker} ` : ''}${checked ? '[x]' : '[ ]'}`
      return add([{ text: `${box} ` }], ...markdownInlineParts(inlines, images))
    }
    default:
      return markdownInlineParts(block.inlines, images)
  }
}

/** The message as plain text and pictures, its secrets masked. Tells when there were any. */
export function conversationShareBodyParts(
  message: ConversationShareMessage,
  onRedacted: () => void = () => undefined,
): SharePlainPart[] {
  const { body, bodyParts, secondaryBody, images } = message
  const texts = bodyParts?.map((part) => (part.kind === 'text' ? part.text : `${part.label}\n`)) ?? [body]
  const parts: SharePlainPart[] = []
  for (const text of secondaryBody ? [...texts, secondaryBody] : texts) {
    for (const block of parseMobileMarkdown(conversationShareReadableBody(message, text)))
      add(parts, ...markdownBlockParts(block, images), { text: '\n' })
  }
  // Pictures add nothing here, so a secret that is split by one is still joined and can be found.
  const whole = parts.map((part) => ('text' in part ? part.text : '')).join('')
  const masked = redactSensitiveText(whole)
  if (masked !== whole) onRedacted()
  // Blank lines are tidied after masking because maskedParts counts its offsets in the untrimmed
  // text. Texts with nothing left are dropped.
  return (masked === whole ? parts : maskedParts(parts, whole, masked)).flatMap((part): SharePlainPart[] => {
    if ('image' in part) return [part]
    const text = part.text.replace(/\n{3,}/g, '\n\n').trim()
    return text ? [{ text }] : []
  })
}

/** The masked text with the pictures where they were: a secret may reach over one. */
function maskedParts(parts: readonly SharePlainPart[], whole: string, masked: string): SharePlainPart[] {
  const result: SharePlainPart[] = []
  let passed = 0
  let cut = 0
  for (const part of parts) {
    if ('text' in part) {
      passed += part.text.length
      continue
    }
    // The text before the picture is masked by itself, and the picture goes where that stops
    // matching the full masked text. If `key abcdef` is masked to `key ***` and the picture stood
    // after `key abc`, which alone stays as it is, they share 4 characters and the picture lands
    // before the stars. The output is cut from the masked text alone, and the maximum keeps the
    // cut from moving back and repeating text.
    const next = Math.max(cut, commonLength(masked, redactSensitiveText(whole.slice(0, passed))))
    result.push({ text: masked.slice(cut, next) }, part)
    cut = next
  }
  return [...result, { text: masked.slice(cut) }]
}

function commonLength(one: string, other: string): number {
  const most = Math.min(one.length, other.length)
  let length = 0
  while (length < most && one[length] === other[length]) length++
  return length
}
