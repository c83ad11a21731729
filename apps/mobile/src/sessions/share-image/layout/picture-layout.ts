/*
 * Gives every part of the shared picture its place, in one pass from top to bottom. A running `y`
 * marks where the next thing begins; each step puts its shapes there and moves it on, so messages
 * have to be added in their order. Within a message the attachments come first, then the body,
 * which takes the rich layout unless something in it was masked. All positions are absolute in the
 * units of the layout. How large the result is rendered is worked out separately, from its
 * finished size.
 */
import { hasRichAnswer } from 'tamber-shared/conversation/rich-answer-segments'
import { redactSensitiveText } from '@/lib/redaction'
import { lineHeight, spacing, typeScale } from '@/theme/tokens'
import { buildMessageContentLayout } from '../../message-content-layout'
import { summarizeMessageBubblePresentation } from '../../presentation/messages/message-bubble'
import {
  type ConversationShareAttachment,
  type ConversationShareMessage,
  messagesAfterGaps,
} from '../records/share-message'
import { conversationShareBodyParts, type SharePlainPart } from './plain-body'
import { layoutConversationShareRichBody } from './rich-body'
import {
  type ConversationShareColors,
  emptyShapes,
  fitImage,
  type ShareImageItem,
  type ShareRect,
  type ShareRichLayout,
  type ShareTextBlock,
  type ShareVectorItem,
} from './shapes'
import {
  CONVERSATION_SHARE_MIN_WIDTH,
  CONVERSATION_SHARE_PADDING_X,
  CONVERSATION_SHARE_PADDING_Y,
} from './share-geometry'
import { wrapSvgText } from './text-flow'

/**
 * Text, rectangles and vectors hold positions in the whole picture, not within the bubble: moving
 * a bubble means moving them too.
 */
export interface ShareBubble {
  x: number
  y: number
  width: number
  height: number
  fill?: string
  stroke?: string
  textBlocks: ShareTextBlock[]
  rectangles?: ShareRect[]
  vectors?: ShareVectorItem[]
}

/** Stands for messages that were left out. */
export interface ShareGap {
  color: string
  /**
   * The baseline of the mark, not its top.
   */
  y: number
}

export interface ConversationShareSvgLayout {
  width: number
  height: number
  bubbles: ShareBubble[]
  /**
   * Kept apart from the bubbles, because pictures are painted after all of them.
   */
  images: ShareImageItem[]
  gaps: ShareGap[]
  footerY: number
}

interface LayoutInput {
  /** Of the whole conversation, in its order: they tell where something was left out. */
  allShareableIds: readonly string[]
  colors: ConversationShareColors
  messages: readonly ConversationShareMessage[]
  width: number
}

const USER_SHARE = 0.86
const META_SIZE = 12
const META_LINE = 18
const GAP_BASELINE = 12
const GAP_HEIGHT = 28
/**
 * The least height for a user's message counts the text alone and gets the padding added; the one
 * for an answer is the height of the whole bubble.
 */
const LEAST_USER_TEXT = 20
const LEAST_ANSWER = 30
const PART_GAP = 5
const FOOTER_GAP = 36
export const SHARE_FOOTER_HEIGHT = 22

/** Where everything in the shared picture stands. Arithmetic alone: it comes out the same on every phone. */
export function buildConversationShareSvgLayout(input: LayoutInput): ConversationShareSvgLayout {
  const { allShareableIds, colors, messages } = input
  const width = Math.max(CONVERSATION_SHARE_MIN_WIDTH, Math.round(input.width))
  const afterGaps = messagesAfterGaps(messages, allShareableIds)
  const picture = new Picture(width, colors)
  for (const message of messages) {
    // Looked up by the message object itself, so `messagesAfterGaps` must be given the same
    // objects that are walked through here.
    if (afterGaps.has(message)) picture.addGap()
    picture.addMessage(message)
  }
  const { bubbles, images, gaps } = picture
  // `y` already includes the space below the last message; the footer gap comes on top of it.
  const footerY = picture.y + FOOTER_GAP
  return { width, height: footerY + SHARE_FOOTER_HEIGHT + CONVERSATION_SHARE_PADDING_Y, bubbles, images, gaps, footerY }
}

interface BubbleBox {
  x: number
  width: number
  paddingX: number
  paddingY: number
  leastHeight: number
  look: Pick<ShareBubble, 'fill' | 'stroke'>
}

/**
 * Collects the shapes while `y` moves down. Between calls `y` is the top of the next free place,
 * with the space after the last item already added.
 */
class Picture {
  readonly bubbles: ShareBubble[] = []
  readonly images: ShareImageItem[] = []
  readonly gaps: ShareGap[] = []
  y = CONVERSATION_SHARE_PADDING_Y
  private readonly width: number
  private readonly colors: ConversationShareColors

  constructor(width: number, colors: ConversationShareColors) {
    this.width = width
    this.colors = colors
  }

  addGap(): void {
    this.gaps.push({ color: this.colors.textTertiary, y: this.y + GAP_BASELINE })
    this.y += GAP_HEIGHT
  }

  addMessage(message: ConversationShareMessage): void {
    const box = this.boxOf(message)
    // The box holds no y: attachments move the running one, and the body has to start below them.
    for (const attachment of message.attachments ?? []) this.addAttachment(attachment, message, box)
    let isMasked = false
    // The callback reports that something was masked, so the flag is read after the parts have
    // been made.
    const plain = conversationShareBodyParts(message, () => {
      isMasked = true
    })
    // An answer made of nothing but rich blocks may have no plain parts and still needs its
    // bubble. With neither, nothing is added and `y` stays.
    const hasBlocks = message.kind === 'assistant' && hasRichAnswer(message.body)
    const left = box.x + box.paddingX
    const inner = box.width - 2 * box.paddingX
    // With its secrets masked a text has lost its form.
    if (!isMasked && (plain.length > 0 || hasBlocks))
      this.addBubble(box, layoutConversationShareRichBody(message, this.colors, left, this.y + box.paddingY, inner))
    else if (plain.length > 0) this.addBubble(box, this.layOutPlain(plain, left, this.y + box.paddingY, inner))
  }

  /**
   * An answer takes the whole content width without padding at its sides or a background. Any
   * other message takes 86 % of it and stands on the right: at 390 the content is 358, the bubble
   * 308, and x is 390 − 16 − 308 = 66.
   */
  private boxOf(message: ConversationShareMessage): BubbleBox {
    const { colors } = this
    const content = this.width - 2 * CONVERSATION_SHARE_PADDING_X
    if (message.kind === 'assistant') {
      const place = { x: CONVERSATION_SHARE_PADDING_X, width: content, paddingX: 0, paddingY: spacing.xs }
      return { ...place, leastHeight: LEAST_ANSWER, look: {} }
    }
    const { kind, body, secondaryBody, attachments = [] } = message
    const facts = { attachmentCount: attachments.length, body, kind, secondaryBody }
    const { density } = summarizeMessageBubblePresentation(facts)
    const paddingY = density === 'compact' ? spacing.sm : spacing.md
    const width = Math.round(USER_SHARE * content)
    // Without the flag on the message both colours come from the theme, and so does a border that
    // the own colours leave out.
    const own = message.ownUserBubble ? colors.ownUserBubble : undefined
    return {
      ...{ x: this.width - CONVERSATION_SHARE_PADDING_X - width, width, paddingX: spacing.md, paddingY },
      leastHeight: LEAST_USER_TEXT + 2 * paddingY,
      look: { fill: own?.background ?? colors.surfaceElevated, stroke: own?.border ?? colors.border },
    }
  }

  private addBubble({ x, width, paddingY, leastHeight, look }: BubbleBox, body: ShareRichLayout): void {
    const { textBlocks, rectangles, vectors, images } = body
    // A short text doesn't shrink the bubble below its least height; it stays at the top padding
    // and the rest is empty below.
    const height = Math.max(leastHeight, body.height + 2 * paddingY)
    this.bubbles.push({ x, y: this.y, width, height, ...look, textBlocks, rectangles, vectors })
    for (const image of images) this.images.push(image)
    this.y += height + spacing.lg
  }

  private addAttachment(
    attachment: ConversationShareAttachment,
    message: ConversationShareMessage,
    box: BubbleBox,
  ): void {
    const { kind, name, uri } = attachment
    // Pictures that couldn't be decoded have been taken out of the map by the time of the final
    // drawing, so they fall through to the label below.
    const image = kind === 'image' && uri ? message.images?.get(uri) : undefined
    if (image) {
      // Measured by the width of the picture, not of the phone, so that both layouts agree on it.
      const most = buildMessageContentLayout({ screenWidth: this.width })
      const { width, height } = fitImage(image, most.attachmentImageMaxWidth, most.attachmentImageMaxHeight)
      const x =
        message.kind === 'user' ? this.width - CONVERSATION_SHARE_PADDING_X - width : CONVERSATION_SHARE_PADDING_X
      this.images.push({ uri: image.uri, x, y: this.y, width, height })
      this.y += height + spacing.lg
      return
    }
    const { x, width } = box
    // File names go through the same masking as text, since they are printed in the picture too.
    const label = redactSensitiveText(`${kind === 'image' ? '▧' : '▤'} ${name}`).trim()
    const lines = wrapSvgText(label, width, META_SIZE)
    const height = lines.length * META_LINE
    const look = { fontSize: META_SIZE, lineHeight: META_LINE, color: this.colors.textSecondary }
    this.bubbles.push({ x, y: this.y, width, height, textBlocks: [{ x, y: this.y + META_SIZE, lines, ...look }] })
    this.y += height + spacing.lg
  }

  /**
   * Needs at least one part: each adds a gap after itself and the last gap is taken back at the
   * end, so no parts would give a height of -5. The caller checks this.
   */
  private layOutPlain(parts: readonly SharePlainPart[], x: number, y: number, width: number): ShareRichLayout {
    const body = emptyShapes()
    const look = { fontSize: typeScale.bodyLarge, lineHeight: lineHeight.bodyLarge, color: this.colors.textPrimary }
    let height = 0
    for (const part of parts) {
      if ('text' in part) {
        const lines = wrapSvgText(part.text, width, look.fontSize)
        // Text is placed by its baseline, one font size below the top of the part; pictures are
        // placed by their top edge.
        body.textBlocks.push({ x, y: y + height + look.fontSize, lines, ...look })
        height += lines.length * look.lineHeight + PART_GAP
      } else {
        const { image } = part
        const box = fitImage(image, width)
        body.images.push({ uri: image.uri, x, y: y + height, ...box })
        height += box.height + PART_GAP
      }
    }
    return { ...body, height: height - PART_GAP }
  }
}

const MAX_PIXELS = 12_000_000
const MAX_SCALE = 2

export interface ShareRenderSize {
  width: number
  height: number
  scale: number
  /** More than a phone can hold, however small its dots. */
  sourceTooLarge: boolean
}

/**
 * Picks the size in points so that the dots stay within the limit. Since both sides grow with the
 * pixel ratio, it counts squared: 400 × 1000 at ratio 3 becomes 730 × 1825 points, or 2190 × 5475
 * dots, just under twelve million.
 */
export function conversationShareSvgRenderSize(
  { width, height }: Pick<ConversationShareSvgLayout, 'width' | 'height'>,
  pixelRatio = 1,
): ShareRenderSize {
  const area = width * height
  if (area > MAX_PIXELS) return { width: 1, height: 1, scale: 1, sourceTooLarge: true }
  // The inner limits keep an empty area from dividing by zero and count a ratio below 1 as 1.
  const scale = Math.min(MAX_SCALE, Math.sqrt(MAX_PIXELS / Math.max(1, area * Math.max(1, pixelRatio) ** 2)))
  // Rounding down stays under the limit, and the least side of 1 avoids a drawing without any
  // extent.
  const scaled = (side: number) => Math.max(1, Math.floor(side * scale))
  return { width: scaled(width), height: scaled(height), scale, sourceTooLarge: false }
}
