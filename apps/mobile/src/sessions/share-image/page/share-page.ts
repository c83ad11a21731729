/*
 * Builds one self-contained HTML document from the chosen messages, with styles and scripts
 * inline. The messages become markup first, because that markup decides which rich content
 * libraries have to come along. The style sheet starts from the general Markdown rules and then
 * adapts them to a still picture of fixed width. The export script closes the body, after the
 * messages and the rich content script.
 */
import { radius, spacing } from '@/theme/tokens'
import { buildMessageContentLayout } from '../../message-content-layout'
import { CLOSED_PAGE_POLICY } from '../../rich-text/pages/page-colors'
import { buildSelectableMarkdownCss } from '../../rich-text/pages/selectable-page'
import type { ConversationShareColors } from '../layout/shapes'
import {
  CONVERSATION_SHARE_HAIRLINE,
  CONVERSATION_SHARE_PADDING_X,
  CONVERSATION_SHARE_PADDING_Y,
} from '../layout/share-geometry'
import { type ConversationShareMessage, messagesAfterGaps } from '../records/share-message'
import { buildConversationShareMarkdownOptions, buildMessageHtml } from './message-markup'
import { buildConversationShareRichContentScript, SHARE_EXPORT_SCRIPT } from './page-scripts'

export interface SharePage {
  /**
   * The chosen ones, drawn from top to bottom as they stand here.
   */
  messages: readonly ConversationShareMessage[]
  /** Of the whole conversation, in its order: they tell where something was left out. */
  allShareableIds: readonly string[]
  colors: ConversationShareColors
  /**
   * Of the whole page in CSS pixels, the padding at both sides included.
   */
  width: number
  /** Drawn below the messages. */
  footer?: string
}

/**
 * Both patterns look for attributes in the finished markup, not for Markdown in the messages, so
 * they depend on the attribute names that the message markup writes. Renaming one there without
 * changing it here would leave its library out.
 */
const isFormula = / data-latex=/
const isDiagram = / data-mermaid-source=/

/** The messages as a page that draws a picture of itself. Nothing in it is loaded from anywhere. */
export async function buildConversationShareHtml({
  messages,
  allShareableIds,
  colors,
  width,
  footer = '',
}: SharePage): Promise<string> {
  // What the messages really have to themselves: the page is a `border-box`, so its side padding
  // comes out of `width` and not on top of it.
  const column = width - 2 * CONVERSATION_SHARE_PADDING_X
  const afterGaps = messagesAfterGaps(messages, allShareableIds)
  // `afterGaps` is asked for the message object itself, so this has to run over the same objects
  // that `messagesAfterGaps` was given; copies would not be found.
  const written = messages.map(
    (message) => (afterGaps.has(message) ? '<div class="gap">⋯</div>' : '') + buildMessageHtml(message, colors, column),
  )
  const content = written.join('')
  const richContent = await buildConversationShareRichContentScript({
    dark: colors.dark,
    includeKatex: isFormula.test(content),
    includeMermaid: isDiagram.test(content),
  })
  // `content` and `footer` go in as they are, so whatever text they hold must have been escaped
  // before. The scripts stand behind `main`, whose elements are thus parsed before them.
  return `<!doctype html><html><head><meta charset="utf-8">${CLOSED_PAGE_POLICY}
<style>${pageCss(colors, width)}</style></head>
<body><main id="page">${content}<footer>${footer}</footer></main>${richContent}${SHARE_EXPORT_SCRIPT}</body></html>`
}

/** A colour can't end its rule. */
const css = (value: string | undefined) => (value ?? 'transparent').replace(/[;<>]/g, '')

function pageCss(colors: ConversationShareColors, width: number): string {
  // `bodyGap` is kept apart because it becomes the space below a whole message; the other options
  // go to the Markdown rules, and the font size and line height also to the page itself.
  const { bodyGap, ...markdown } = buildConversationShareMarkdownOptions(colors)
  // Without colours of its own, the user's own bubble looks like any other user bubble: both
  // values fall back further down.
  const { background, border } = colors.ownUserBubble ?? {}
  // Limits for attached pictures follow from the page's width, not from the screen of the phone.
  const picture = buildMessageContentLayout({ screenWidth: width })
  // The order matters: the Markdown rules come first, so that where two rules are equally specific
  // the page's own one wins. Colours pass through `css`, which takes out the characters that could
  // end a declaration, a rule or the style element.
  return [
    buildSelectableMarkdownCss({ ...markdown, horizontalPadding: 0 }),
    `body{padding:0}`,
    `#page{box-sizing:border-box;width:${width}px;padding:${CONVERSATION_SHARE_PADDING_Y}px ${CONVERSATION_SHARE_PADDING_X}px;background:${css(colors.background)};color:${css(colors.textPrimary)};font:${markdown.fontSize}px/${markdown.lineHeight}px -apple-system,BlinkMacSystemFont,"Segoe UI",Roboto,Arial,sans-serif;overflow-wrap:anywhere}`,
    // Nothing in a picture scrolls.
    `#page pre{overflow:visible;white-space:pre-wrap}#page table{display:table;overflow:visible}`,
    // Each paragraph runs as its own language does.
    `#page p,#page h1,#page h2,#page h3,#page h4,#page blockquote,.list-text{unicode-bidi:plaintext;text-align:start}`,
    `.message{display:flex;flex-direction:column;align-items:flex-start;gap:${spacing.lg}px;margin-bottom:${bodyGap}px}.message.user{align-items:flex-end}`,
    `.bubble{box-sizing:border-box;max-width:100%}.bubble.assistant{width:100%}.body>:last-child{margin-bottom:0}`,
    `.bubble.user{max-width:86%;padding:${spacing.md}px;border-radius:${radius.container}px;border:${CONVERSATION_SHARE_HAIRLINE}px solid ${css(colors.border)};background:${css(colors.surfaceElevated)}}.bubble.user.compact{padding:${spacing.sm}px ${spacing.md}px}`,
    `.bubble.user.own{background:${css(background ?? colors.surfaceElevated)};border-color:${css(border ?? colors.border)}}`,
    `.attachments{display:flex;flex-wrap:wrap;align-items:flex-start;gap:${spacing.sm}px}.message.user .attachments{justify-content:flex-end}`,
    `.attachments img{max-width:${picture.attachmentImageMaxWidth}px;max-height:${picture.attachmentImageMaxHeight}px;border-radius:${radius.control}px}`,
    `.chip{display:inline-block;padding:2px 8px;border-radius:999px;background:${css(colors.surfaceChip)};color:${css(colors.textSecondary)};font-size:.85em}.chip i{font-style:normal}`,
    `.diagram{max-width:100%;margin-bottom:12px}.diagram svg{max-width:100%;height:auto}`,
    `.gap{text-align:center;color:${css(colors.textTertiary)};font-size:20px;margin-bottom:${spacing.sm}px}`,
    `footer{display:flex;justify-content:center;padding-top:${spacing.xl}px}`,
  ].join('\n')
}
