/*
 * Sets a node's children out in wrapping columns whose widths are computed in points. The row
 * reports its width through `onLayout`, and the render after that works out the columns from it
 * and from the node's weights or column count.
 */
import { useState } from 'react'
import { type TextStyle, View, type ViewStyle } from 'react-native'
import { spacing } from '@/theme/tokens'
import type { RichNode } from '../../rich-text/rich-answers/rich-answer-nodes'
import { richNumber, richString } from '../../rich-text/rich-answers/rich-answer-values'
import { useRichDocument } from './rich-document-context'

const NARROW = 600
/**
 * With a measured width of 258, a gap of 8 and no padding or border, 250 is left, which these
 * weights share out as 70 and 180.
 */
const ASIDE_WEIGHTS = [0.7, 1.8]
const numberOr = (value: unknown, otherwise: number) => (typeof value === 'number' ? value : otherwise)

/** How wide each child stands, in turn. */
function columnWidths(node: RichNode, style: ViewStyle, measured: number): { widths: number[]; gap: number } {
  const isAside = richString(node, 'layout') === 'aside'
  const isNarrow = !isAside && measured <= NARROW
  const listed = Array.isArray(node.props.weights) ? node.props.weights : []
  // Dropping anything but positive finite numbers keeps the sum above zero. The number of weights
  // left also becomes the number of columns.
  const given = listed.filter((weight): weight is number => Number.isFinite(weight) && weight > 0)
  const weights = given.length > 0 ? given : isAside ? ASIDE_WEIGHTS : []
  // A column direction wins over everything, then the narrow count, then the weights, and
  // `columns` comes last.
  const asked =
    style.flexDirection === 'column'
      ? 1
      : isNarrow
        ? richNumber(node, 'mobileColumns', 1)
        : weights.length || richNumber(node, 'columns', 2)
  // A count of 0 or below becomes 1, so the division by `columns` and the modulo over `widths`
  // both hold.
  const columns = Math.max(1, Math.round(asked))
  const gap = numberOr(style.gap, spacing.sm)
  const padding = numberOr(style.padding, 0)
  const sides = numberOr(style.paddingLeft, padding) + numberOr(style.paddingRight, padding)
  const inner = Math.max(0, measured - sides - 2 * numberOr(style.borderWidth, 0) - gap * (columns - 1))
  const sum = weights.reduce((total, weight) => total + weight, 0)
  const isWeighted = !isNarrow && columns > 1 && weights.length > 0
  const widths = Array.from({ length: columns }, (_, index) =>
    isWeighted ? (inner * (weights[index % weights.length] as number)) / sum : inner / columns,
  )
  return { widths, gap }
}

interface AnswerLayoutProps {
  node: RichNode
  inherited: TextStyle
  style: ViewStyle
}

export function AnswerLayout({ node, inherited, style }: AnswerLayoutProps) {
  const { renderNode } = useRichDocument()
  const [measured, setMeasured] = useState(0)
  // Before the first layout the width is 0 and so are the columns. Widths are rounded down when
  // drawn, so that fractions cannot push the last column onto the next line.
  const { widths, gap } = columnWidths(node, style, measured)
  return (
    <View
      onLayout={({ nativeEvent }) => setMeasured(nativeEvent.layout.width)}
      style={{ flexDirection: 'row', flexWrap: 'wrap', gap }}
    >
      {node.children.map((id, index) => (
        <View key={id} style={{ width: Math.floor(widths[index % widths.length] ?? 0), minWidth: 0 }}>
          {renderNode(id, inherited)}
        </View>
      ))}
    </View>
  )
}
