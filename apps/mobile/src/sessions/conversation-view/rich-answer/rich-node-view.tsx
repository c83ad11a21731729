/*
 * Draws one node of an answer and, through recursion, what it contains. `RichNodeView` finds the
 * node by id and splits its style: the box part goes onto a View around the content, the text part
 * is laid over the inherited one and handed down. `RichNodeContent` then chooses the drawing by
 * the node's kind. Tabs and column layouts come back here through the document's `renderNode`.
 */
import type { ReactNode } from 'react'
import { StyleSheet, type TextStyle, View, type ViewStyle } from 'react-native'
import { ownDirections } from '@/platform/screen/paragraph-direction'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { richChart } from '../../rich-text/rich-answers/rich-answer-charts'
import type { RichNode } from '../../rich-text/rich-answers/rich-answer-nodes'
import { type RichStyle, richVisualStyle } from '../../rich-text/rich-answers/rich-answer-style'
import { richMarkdown } from '../../rich-text/rich-answers/rich-answer-text'
import { richLabel, richNumber, richSlot, richString } from '../../rich-text/rich-answers/rich-answer-values'
import { MarkdownBodyBase } from '../markdown/markdown-body-base'
import { SelectionMenuText } from '../markdown/selection-menu-text'
import { AnswerBars, AnswerLineChart } from './answer-chart'
import { AnswerCheck, AnswerInput, AnswerRange, AnswerSelect } from './answer-controls'
import { AnswerIcon } from './answer-icon'
import { AnswerLayout } from './answer-layout'
import { AnswerDetails, AnswerTabs } from './answer-sections'
import { AnswerVector } from './answer-vector'
import { RichAnswerMedia } from './rich-answer-media'
import { useRichDocument } from './rich-document-context'
import { RichSendAction } from './rich-send-action'

/**
 * Text in React Native does not inherit from a View around it, so these members are passed down by
 * hand. All other members belong to the box.
 */
const TEXT_MEMBERS = new Set([
  ...['color', 'fontSize', 'fontWeight', 'fontFamily', 'fontStyle', 'lineHeight', 'letterSpacing'],
  ...['textAlign', 'textDecorationLine'],
])
const MEDIA_KINDS = new Set(['image', 'video', 'audio'])

/**
 * Sorts one style into what text takes and what the box takes, then fits the box to the room there
 * is. `width` is that of the whole answer, and 0 until it has been measured.
 */
function splitStyle(node: RichNode, style: RichStyle, width: number): { text: TextStyle; box: ViewStyle } {
  const entries = Object.entries(style)
  const box = Object.fromEntries(entries.filter(([name]) => !TEXT_MEMBERS.has(name)))
  // The box also holds the caption, so a height here would count picture and caption together.
  // `RichAnswerMedia` reads these members itself and applies them to the picture.
  if (MEDIA_KINDS.has(node.kind)) for (const name of ['height', 'minHeight', 'maxHeight']) delete box[name]
  // A fixed width may not run past the container, unless the style sets a limit of its own.
  if (typeof box.width === 'number' && box.maxWidth === undefined) box.maxWidth = '100%'
  if (typeof box.minWidth === 'number') {
    // A minimum of 500 in an answer 360 wide becomes 360. Before measuring there is nothing to
    // compare with, so the minimum is left out.
    if (width > 0) box.minWidth = Math.min(box.minWidth, width)
    else delete box.minWidth
  }
  const text = Object.fromEntries(entries.filter(([name]) => TEXT_MEMBERS.has(name)))
  return { text: text as TextStyle, box: box as ViewStyle }
}

interface RichNodeViewProps {
  id: string
  /** What the containers around it say about text. */
  inherited?: TextStyle
}

/** One part of an answer, with everything in it that can be seen. */
export function RichNodeView({ id, inherited }: RichNodeViewProps) {
  const { snapshot, palette, width } = useRichDocument()
  const node = snapshot.nodes.get(id)
  // An id can stand in a list of children without a node in the snapshot; it draws nothing, and
  // its siblings are not affected.
  if (!node) return null
  const { text, box } = splitStyle(node, richVisualStyle(node, palette), width)
  // The node's own members win: an inherited size of 14 and colour, with an own size of 20, give
  // 20 in the inherited colour.
  const content = <RichNodeContent node={node} text={{ ...inherited, ...text }} box={box} />
  // Without box members there is no extra View, and the content sits directly in the container of
  // the parent.
  return Object.keys(box).length > 0 ? <View style={box}>{content}</View> : content
}

function RichNodeContent({ node, text, box }: { node: RichNode; text: TextStyle; box: ViewStyle }): ReactNode {
  const styles = useThemedStyles(createStyles)
  const { values, palette } = useRichDocument()
  const label = richString(node, 'label')
  // These are just elements, and nothing mounts unless a case below places them. Tabs and column
  // layouts leave them unused and draw from the ids, since they pick or wrap each child
  // themselves.
  const children = node.children.map((id) => <RichNodeView key={id} id={id} inherited={text} />)
  switch (node.kind) {
    case 'image':
    case 'video':
    case 'audio':
      return (
        <WithCaption node={node} text={text}>
          <RichAnswerMedia node={node} />
        </WithCaption>
      )
    // Code, formulas and diagrams are written out as markdown too, so one renderer serves all four
    // kinds.
    case 'markdown':
    case 'code':
    case 'math':
    case 'diagram':
      return (
        <WithCaption node={node} text={text}>
          <MarkdownBodyBase text={richMarkdown(node) ?? ''} textAlign={text.textAlign} />
        </WithCaption>
      )
    // Later styles win, so inherited text members also override the look of a heading: inside a
    // container with a font size, a heading takes that size.
    case 'text':
    case 'heading':
      return (
        <SelectionMenuText
          accessibilityRole={node.kind === 'heading' ? 'header' : undefined}
          selectable
          style={[node.kind === 'heading' ? styles.heading : styles.text, ownDirections, text]}
        >
          {richLabel(node, values)}
        </SelectionMenuText>
      )
    case 'stat':
      return (
        <View style={styles.stat}>
          {label ? <Text style={styles.caption}>{label}</Text> : null}
          <Text style={[styles.value, text]}>{richLabel(node, values)}</Text>
        </View>
      )
    case 'icon':
      return <AnswerIcon node={node} />
    case 'divider':
      return <View style={styles.divider} />
    case 'svg':
      // The drawing works out its own height, so it needs the style before it is split.
      return <AnswerVector node={node} palette={palette} style={richVisualStyle(node, palette)} />
    case 'chart': {
      // The points are computed from the current values, so a chart follows what is chosen. A type
      // other than 'bar' is drawn as lines.
      const points = richChart(node, values)
      return richString(node, 'type') === 'bar' ? (
        <AnswerBars data={points} label={label} />
      ) : (
        <AnswerLineChart data={points} label={label} node={node} />
      )
    }
    case 'range':
      return <AnswerRange node={node} />
    case 'input':
      return <AnswerInput node={node} />
    case 'check':
      return <AnswerCheck node={node} />
    case 'select':
      return <AnswerSelect node={node} />
    case 'button':
      return <RichSendAction node={node} />
    // The send action gets the form node itself and stands below the fields.
    case 'form':
      return (
        <View style={styles.stack}>
          {children}
          <RichSendAction node={node} />
        </View>
      )
    case 'details':
      // Nothing but a stored true opens the section; a missing value leaves it closed.
      return (
        <AnswerDetails node={node} open={values.get(richSlot(node)) === true}>
          {children}
        </AnswerDetails>
      )
    case 'tabs':
      return <AnswerTabs node={node} inherited={text} />
    case 'row':
      return <View style={styles.row}>{children}</View>
    case 'grid':
      return <AnswerLayout node={node} inherited={text} style={box} />
    // Containers and kinds not named above end up here. An 'aside' layout or 2 columns and more go
    // side by side, while 1 column or no count gives a plain stack.
    default:
      return richString(node, 'layout') === 'aside' || richNumber(node, 'columns', 0) > 1 ? (
        <AnswerLayout node={node} inherited={text} style={box} />
      ) : (
        <View style={styles.stack}>{children}</View>
      )
  }
}

/**
 * The caption takes over the alignment of the node's text but not its size or colour. Without a
 * caption the children are returned with no View around them.
 */
function WithCaption({ node, text, children }: { node: RichNode; text: TextStyle; children: ReactNode }) {
  const styles = useThemedStyles(createStyles)
  const caption = richString(node, 'caption')
  if (!caption) return children
  return (
    <View style={{ gap: spacing.xs }}>
      {children}
      <Text style={[styles.caption, text.textAlign && { textAlign: text.textAlign }]}>{caption}</Text>
    </View>
  )
}

/**
 * The dividing lines use `hairlineWidth`, the thinnest line the screen can show.
 */
const createStyles = (colors: Palette) =>
  ({
    stack: { gap: spacing.lg },
    row: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: spacing.sm },
    text: { ...textStyles.bodyRelaxed, color: colors.textPrimary },
    heading: { ...textStyles.subtitle, fontWeight: fontWeight.medium, color: colors.textPrimary },
    caption: { ...textStyles.footnote, color: colors.textSecondary },
    stat: { paddingVertical: spacing.md, borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.border },
    value: { ...textStyles.headline, fontWeight: fontWeight.medium, color: colors.textPrimary },
    divider: { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.border },
  }) as const
