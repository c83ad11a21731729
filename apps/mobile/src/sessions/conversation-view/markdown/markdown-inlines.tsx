import { Fragment, useContext } from 'react'
import { withKeys } from '@/lib/with-keys'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, monoFont, radius, spacing } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import {
  chatPathLabelReadsAsFileReference,
  classifyChatPathLinkTarget,
  classifyInlineCodePathCandidate,
} from '../../rich-text/links/chat-path-links'
import { parseSessionDeepLinkUrl } from '../../rich-text/links/session-links'
import { latexToUnicodeApproximation } from '../../rich-text/markdown/latex-approximation'
import { mobileMarkdownImageAltChipText, mobileMarkdownImageTitle } from '../../rich-text/markdown/markdown-images'
import {
  type MobileMarkdownInline,
  type MobileMarkdownLink,
  mobileMarkdownInlineHasMark,
} from '../../rich-text/markdown/markdown-model'
import { ChatPathChipSpan } from './chat-path-chip-span'
import { MailLinkSpan } from './mail-link-span'
import { MarkdownContext } from './markdown-context'
import { MarkdownSessionLinkSpan } from './session-link-span'

const isWebUrl = (url: string) => /^https?:/i.test(url)
const isMailUrl = (url: string) => /^mailto:/i.test(url)

/** The words of a block with their emphasis, code and links. Stands inside a text. */
export function MarkdownInlines({ inlines }: { inlines: readonly MobileMarkdownInline[] }) {
  const renderPlainText = useContext(MarkdownContext)?.renderPlainText
  return withKeys(inlines, ({ type }) => type).map(({ key, item }) => {
    if (item.type !== 'text' || item.marks?.length) return <MarkdownInline key={key} inline={item} />
    return renderPlainText ? <Fragment key={key}>{renderPlainText(item.text)}</Fragment> : item.text
  })
}

function MarkdownInline({ inline }: { inline: MobileMarkdownInline }) {
  const styles = useThemedStyles(createStyles)
  const { streaming, renderPlainText } = useContext(MarkdownContext) ?? {}
  const isStruck = mobileMarkdownInlineHasMark(inline, 'strikethrough')
  const base = [
    mobileMarkdownInlineHasMark(inline, 'strong') && styles.strong,
    mobileMarkdownInlineHasMark(inline, 'emphasis') && styles.emphasis,
    isStruck && styles.struck,
  ]
  const linked = isStruck ? styles.struckLink : styles.link
  if (inline.type === 'link') return <MarkdownLink base={base} inline={inline} linked={linked} />
  if (inline.type === 'code') {
    return (
      <ChatPathChipSpan
        candidate={classifyInlineCodePathCandidate(inline.text)}
        chipStyle={[base, linked, styles.code]}
        display={inline.text}
        plainStyle={[base, styles.code]}
        streaming={streaming}
      />
    )
  }
  if (inline.type === 'image') {
    const words = mobileMarkdownImageAltChipText(inline.alt) || mobileMarkdownImageTitle(inline.url)
    return <Text style={[base, styles.picture]}>{words}</Text>
  }
  if (inline.type === 'math') return <Text style={base}>{latexToUnicodeApproximation(inline.text)}</Text>
  return <Text style={base}>{renderPlainText ? renderPlainText(inline.text) : inline.text}</Text>
}

type SpanStyle = Parameters<typeof Text>[0]['style']

function MarkdownLink({ base, inline, linked }: { base: SpanStyle; inline: MobileMarkdownLink; linked: SpanStyle }) {
  const { opensLinks = true, publicMediaOnly = false } = useContext(MarkdownContext) ?? {}
  const { url, text, bare } = inline
  const session = parseSessionDeepLinkUrl(url)
  if (session) return <MarkdownSessionLinkSpan base={base} inline={inline} linked={linked} session={session} />
  if (!opensLinks) return <Text style={base}>{text}</Text>
  // What strangers write opens pages of the web and nothing else.
  if (publicMediaOnly && !isWebUrl(url)) return <Text style={base}>{text}</Text>
  if (isWebUrl(url) || isMailUrl(url)) return <MailLinkSpan style={[base, linked]} text={text} url={url} />
  return <LinkPathChipSpan bare={bare} baseStyle={base} display={text} linked={linked} url={url} />
}

interface LinkPathChipSpanProps {
  url: string
  display: string
  /** Found in running text, not written as a link. */
  bare?: boolean
  baseStyle: SpanStyle
  linked: SpanStyle
}

function LinkPathChipSpan({ url, display, bare, baseStyle, linked }: LinkPathChipSpanProps) {
  const styles = useThemedStyles(createStyles)
  const streaming = useContext(MarkdownContext)?.streaming
  const candidate = classifyChatPathLinkTarget(url)
  const readsAsFile = candidate && !bare && chatPathLabelReadsAsFileReference(display, candidate, url)
  return (
    <ChatPathChipSpan
      candidate={candidate}
      chipStyle={[baseStyle, linked, readsAsFile && styles.code]}
      display={display}
      explicitLink={!bare}
      plainStyle={baseStyle}
      streaming={streaming}
    />
  )
}

const createStyles = (colors: Palette) =>
  ({
    strong: { fontWeight: fontWeight.semibold },
    emphasis: { fontStyle: 'italic' },
    struck: { textDecorationLine: 'line-through' },
    link: { color: colors.cta, textDecorationLine: 'underline' },
    struckLink: { color: colors.cta, textDecorationLine: 'underline line-through' },
    /** Stands for a picture that cannot be shown here. */
    picture: {
      color: colors.textSecondary,
      backgroundColor: colors.surfaceChip,
      borderRadius: radius.micro,
      paddingHorizontal: spacing.xs,
    },
    /** Its colour wins over a link's, which is too pale on this ground. */
    code: {
      fontFamily: monoFont,
      fontSize: 14,
      color: colors.chatInlineCodeText,
      backgroundColor: colors.surfaceChip,
      borderRadius: radius.micro,
      paddingHorizontal: spacing.xs,
    },
  }) as const
