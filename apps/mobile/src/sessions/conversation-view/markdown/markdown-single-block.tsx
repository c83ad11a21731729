import { lazy, memo, Suspense, useContext } from 'react'
import { View } from 'react-native'
import { withKeys } from '@/lib/with-keys'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text'
import type { MessageContentLayout } from '../../message-content-layout'
import { buildMediaPayload } from '../../presentation/message-payload'
import { ChatFilePathContext } from '../../rich-text/chat-file-path-context'
import {
  isMobileMarkdownImageDirectUrl,
  mobileMarkdownImageAltChipText,
  mobileMarkdownImageTitle,
  mobileMarkdownImageUrlForWorkdir,
} from '../../rich-text/markdown-images'
import type { MobileMarkdownBlock, MobileMarkdownImage, MobileMarkdownInline } from '../../rich-text/markdown-model'
import { MessageHeavyContentVisibilityContext } from '../list/use-message-visibility'
import { MediaPreview } from '../media/media-preview'
import { CodeBlock } from './code-block'
import { MarkdownContext } from './markdown-context'
import { MarkdownInlines } from './markdown-inlines'
import { MarkdownTable } from './markdown-table'
import { SelectionMenuText } from './selection-menu-text'

/** They bring libraries of megabytes, which most conversations never need. */
const Diagram = lazy(async () => ({ default: (await import('./diagram')).Diagram }))
const MathFormula = lazy(async () => ({ default: (await import('./math-formula')).MathFormulaWebView }))

interface MarkdownSingleBlockProps {
  block: MobileMarkdownBlock
  layout: MessageContentLayout
  selectable: boolean
}

/** A block that stands for itself: code, a table, a quote, a picture. */
export const MarkdownSingleBlock = memo(function MarkdownSingleBlock(props: MarkdownSingleBlockProps) {
  const { block, layout, selectable } = props
  const styles = useThemedStyles(createStyles)
  const isNear = useContext(MessageHeavyContentVisibilityContext)
  switch (block.type) {
    case 'code':
      return (
        <CodeBlock
          text={block.text}
          language={block.language}
          padding={{ horizontal: layout.codePaddingHorizontal, vertical: layout.codePaddingVertical }}
        />
      )
    case 'mermaid':
      return (
        <Suspense fallback={<View style={{ height: 200 }} />}>
          <Diagram source={block.text} />
        </Suspense>
      )
    case 'math':
      return (
        <Suspense fallback={<View style={{ height: 60 }} />}>
          <MathFormula source={block.text} active={isNear} testID="message.math" />
        </Suspense>
      )
    case 'table':
      return <MarkdownTable block={block} layout={layout} />
    case 'blockquote':
      return (
        <View style={styles.quote}>
          <SelectionMenuText selectable={selectable} style={[styles.text, styles.quoted]}>
            <MarkdownInlines inlines={block.inlines} />
          </SelectionMenuText>
        </View>
      )
    default:
      return <WithPictures inlines={block.inlines} layout={layout} selectable={selectable} />
  }
})

type Part = { kind: 'text'; inlines: MobileMarkdownInline[] } | { kind: 'image'; image: MobileMarkdownImage }

/** Text and the pictures between it. */
function WithPictures(props: {
  inlines: readonly MobileMarkdownInline[]
  layout: MessageContentLayout
  selectable: boolean
}) {
  const styles = useThemedStyles(createStyles)
  const parts: Part[] = []
  for (const inline of props.inlines) {
    const last = parts.at(-1)
    if (inline.type === 'image') parts.push({ kind: 'image', image: inline })
    else if (last?.kind === 'text') last.inlines.push(inline)
    else if (inline.text.trim()) parts.push({ kind: 'text', inlines: [inline] })
  }
  return (
    <View style={{ gap: props.layout.mediaGap, alignItems: 'flex-start' }}>
      {withKeys(parts, ({ kind }) => kind).map(({ key, item }) =>
        item.kind === 'image' ? (
          <MarkdownImage key={key} image={item.image} layout={props.layout} />
        ) : (
          <SelectionMenuText key={key} selectable={props.selectable} style={styles.text}>
            <MarkdownInlines inlines={item.inlines} />
          </SelectionMenuText>
        ),
      )}
    </View>
  )
}

function MarkdownImage({ image, layout }: { image: MobileMarkdownImage; layout: MessageContentLayout }) {
  const facts = useContext(MarkdownContext)
  const files = useContext(ChatFilePathContext)
  const url = isMobileMarkdownImageDirectUrl(image.url)
    ? image.url
    : mobileMarkdownImageUrlForWorkdir(
        image.url,
        files?.workdir,
        facts?.imageCacheKey,
        files?.remoteHostId,
        files?.sessionId,
      )
  const title = mobileMarkdownImageTitle(image.url, image.alt)
  const styles = useThemedStyles(createStyles)
  if (url === null) return <Text style={styles.text}>{mobileMarkdownImageAltChipText(image.alt)}</Text>
  const media = { kind: 'image', url, title, previewable: isMobileMarkdownImageDirectUrl(url) } as const
  const open = facts?.onOpenPayload
  return (
    <MediaPreview
      label={title}
      layout={layout}
      media={media}
      onOpen={open && (() => open(buildMediaPayload(media, title)))}
      variant="attachment"
    />
  )
}

const createStyles = (colors: Palette) =>
  ({
    text: { ...textStyles.bodyRelaxed, color: colors.textPrimary },
    quote: { paddingLeft: spacing.md, borderLeftWidth: 2, borderLeftColor: colors.border },
    quoted: { color: colors.textSecondary },
  }) as const
