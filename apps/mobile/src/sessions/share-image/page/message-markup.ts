/*
 * Turns one message into the HTML section that the share page shows: attachments first, then a
 * bubble with the main and the secondary body. Secrets are looked for in the message as a whole
 * before any markup is written, and each text, label and file name is masked once more as it is
 * written. User text becomes a markdown fragment, while an assistant's answer is split into
 * markdown and rich blocks. A message that the page can't show masked ends in an error with
 * REQUIRES_SVG as its text.
 */
import { splitRichAnswer } from 'tamber-shared/conversation/rich-answer-segments'
import { redactSensitiveText } from '@/lib/redaction'
import { lineHeight, spacing, typeScale } from '@/theme/tokens'
import { summarizeMessageBubblePresentation } from '../../presentation/messages/message-bubble'
import { collectMobileMarkdownImages } from '../../rich-text/markdown/markdown-images'
import { escapeHtml, escapeHtmlAttribute } from '../../rich-text/pages/escape-html'
import { buildSelectableMarkdownFragmentHtml } from '../../rich-text/pages/selectable-html'
import type { SelectableMarkdownOptions } from '../../rich-text/pages/selectable-page'
import { textLayoutWithin } from '../layout/rich-body'
import { conversationShareReadableBody } from '../layout/rich-document'
import type { ConversationShareColors } from '../layout/shapes'
import type {
  ConversationShareAttachment,
  ConversationShareBodyPart,
  ConversationShareMessage,
} from '../records/share-message'
import { conversationShareRichHtml } from './rich-markup'

/** The page can't mask a text and keep the pictures in it: such a message is drawn by the layout alone. */
export const REQUIRES_SVG = 'conversation-share-image-requires-svg'

export type ShareMarkdownOptions = Omit<
  SelectableMarkdownOptions,
  'horizontalPadding' | 'imageSources' | 'targetLine'
> & { bodyGap: number }

export const buildConversationShareMarkdownOptions = (colors: ConversationShareColors): ShareMarkdownOptions => ({
  bodyGap: spacing.lg,
  borderColor: colors.border,
  chipColor: colors.codeSurface,
  fontSize: typeScale.bodyLarge,
  inlineCodeColor: colors.inlineCode,
  lineHeight: lineHeight.bodyLarge,
  mutedColor: colors.textSecondary,
  syntaxColors: colors.syntax,
  textColor: colors.textPrimary,
})

/**
 * Masks first and trims after, so a text of nothing but blanks comes out empty and its callers
 * write no element for it.
 */
const shown = (text: string) => redactSensitiveText(text).trim()
const isChanged = (text: string) => redactSensitiveText(text) !== text
const PART_ICONS = { quote: '❝', pasted: '▤', slash: '' }

/** One message of the page. `width`: of the column in which drawings stand. */
export function buildMessageHtml(
  given: ConversationShareMessage,
  colors: ConversationShareColors,
  width: number,
): string {
  // This comes first, since everything below works on the message it returns. It may throw
  // instead.
  const message = withoutSecrets(given)
  const { clientId, kind, body, secondaryBody = '', attachments = [], ownUserBubble } = message
  // Counted from the masked body, so the bubble's density fits the text that is shown.
  const facts = { attachmentCount: attachments.length, body, kind, secondaryBody }
  const { density } = summarizeMessageBubblePresentation(facts)
  // Parts, when there are any, stand in place of the body; the two are not shown together.
  const main = message.bodyParts
    ? partsHtml(message, message.bodyParts)
    : body.trim() && textHtml(message, body, colors, width)
  const secondary = shown(secondaryBody) && textHtml(message, secondaryBody, colors, width)
  const own = kind === 'user' && ownUserBubble ? ' own' : ''
  // A message of attachments alone gets no bubble.
  const bubble =
    main || secondary
      ? `<div class="bubble ${kind} ${density}${own}">${main && `<div class="body">${main}</div>`}${secondary && `<div class="body">${secondary}</div>`}</div>`
      : ''
  const files = attachments.map((attachment) => attachmentHtml(message, attachment)).join('')
  return `<section class="message ${kind}" data-share-message-id="${escapeHtmlAttribute(clientId)}">${files && `<div class="attachments">${files}</div>`}${bubble}</section>`
}

/** A secret may begin in one block and end in the next: masked, an answer is shown as plain text. */
function withoutSecrets(message: ConversationShareMessage): ConversationShareMessage {
  const { body, bodyParts, secondaryBody } = message
  // With parts, their texts are checked instead of the body; the labels of the other parts are
  // masked when they are written.
  const texts = bodyParts?.flatMap((part) => (part.kind === 'text' ? [part.text] : [])) ?? [body]
  const readable = [...texts, ...(secondaryBody ? [secondaryBody] : [])].map((text) =>
    conversationShareReadableBody(message, text),
  )
  // The secret and the picture needn't be in the same text: a secret in the body and a picture in
  // the secondary body are enough.
  if (readable.some(isChanged) && readable.some((text) => collectMobileMarkdownImages(text).length > 0))
    throw new Error(REQUIRES_SVG)
  const plain = conversationShareReadableBody(message, body)
  if (!isChanged(plain)) return message
  // The saved values belong to blocks of the original answer, and the masked text no longer goes
  // with them.
  const { richValues: _, ...rest } = message
  return { ...rest, body: plain }
}

const fragment = ({ images }: ConversationShareMessage, markdown: string): string => {
  const text = shown(markdown)
  // An empty text returns at once, which lets callers leave out the element around it.
  return text && buildSelectableMarkdownFragmentHtml(text, { imageSources: images ?? new Map() })
}

function partsHtml(message: ConversationShareMessage, parts: readonly ConversationShareBodyPart[]): string {
  const written = parts.map((part) => {
    if (part.kind === 'text') {
      const html = fragment(message, part.text)
      return html && `<div>${html}</div>`
    }
    const label = shown(part.label)
    const icon = PART_ICONS[part.kind]
    // A slash part has an empty icon, so its chip holds the label alone.
    return label && `<span class="chip">${icon && `<i aria-hidden="true">${icon}</i> `}${escapeHtml(label)}</span>`
  })
  return written.join('')
}

function textHtml(message: ConversationShareMessage, text: string, colors: ConversationShareColors, width: number) {
  // Rich blocks are looked for only in what the assistant wrote; the same source in a user's
  // message stays markdown.
  if (message.kind !== 'assistant') return fragment(message, text)
  const layOutBody = textLayoutWithin(message, colors)
  return splitRichAnswer(text)
    .map(({ kind, source, key }) => {
      if (kind === 'markdown') return fragment(message, source)
      const toFragment = (markdown: string) => fragment(message, markdown)
      // Values are saved per block, under the key that the split gives it. A block without any is
      // drawn from its source.
      const saved = message.richValues?.[key]
      return conversationShareRichHtml(source, saved, colors, width, toFragment, layOutBody, message.images)
    })
    .join('')
}

function attachmentHtml(
  { images }: ConversationShareMessage,
  { kind, name, uri }: ConversationShareAttachment,
): string {
  // Escaped for an attribute, and used both as the alt text and as the text of the chip.
  const label = escapeHtmlAttribute(shown(name))
  const picture = kind === 'image' && uri ? images?.get(uri)?.uri : undefined
  // Only a picture already loaded as a data URI is embedded. An image with another address, or
  // none, becomes a chip with its name.
  if (picture?.startsWith('data:image/')) return `<img src="${escapeHtmlAttribute(picture)}" alt="${label}">`
  return `<span class="chip"><i aria-hidden="true">${kind === 'image' ? '▧' : '▤'}</i> ${label}</span>`
}
