/*
 * Draws the data of a rich answer either as a line chart in SVG or as a stack of horizontal bars.
 * The line chart measures its own width and hands it to richLinePlot, which returns the positions
 * of ticks, points and labels; the component only paints them. Each chart is a single image to a
 * screen reader, with all its points read out in the label.
 */
import { Fragment, useState } from 'react'
import { View } from 'react-native'
import Svg, { Circle, Line, Polyline, Text as SvgText } from 'react-native-svg'
import { withKeys } from '@/lib/with-keys'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconStroke, radius, spacing, textStyles, typeScale } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { type RichChartPoint, richLinePlot } from '../../rich-text/rich-answers/rich-answer-charts'
import type { RichNode } from '../../rich-text/rich-answers/rich-answer-nodes'
import { richColor } from '../../rich-text/rich-answers/rich-answer-style'
import { richNumber } from '../../rich-text/rich-answers/rich-answer-values'
import { useRichDocument } from './rich-document-context'

/**
 * Stands in for the width until the first layout has been measured, so the first draw already has
 * a plot.
 */
const FIRST_WIDTH = 320
/**
 * With the label Sales and the points Jan 3 and Feb 5 this gives "Sales. Jan: 3, Feb: 5".
 */
const spoken = (label: string, data: readonly RichChartPoint[]) =>
  `${label}. ${data.map((point) => `${point.label}: ${point.value}`).join(', ')}`

interface ChartProps {
  data: readonly RichChartPoint[]
  label: string
}

/**
 * The node decides the look. Grid lines and points are left out only when their prop is exactly
 * false, so a missing prop shows them.
 */
export function AnswerLineChart({ data, label, node }: ChartProps & { node: RichNode }) {
  const { colors } = useTheme()
  const { palette } = useRichDocument()
  const [width, setWidth] = useState(FIRST_WIDTH)
  // Worked out on every draw from the current width, so a rotation or resize moves all the points
  // as soon as onLayout reports it.
  const plot = richLinePlot(data, width, node.props)
  // A colour that yields no result falls back to the primary text colour; line and points share
  // it.
  const line = richColor(node.props.color, palette) ?? colors.textPrimary
  const text = { fontSize: typeScale.footnote, fill: colors.textSecondary }
  // plot.right is an inset from the right edge, so this is where the grid lines end: a width of
  // 320 and an inset of 12 give 308.
  const right = plot.width - plot.right
  return (
    <View
      accessible
      accessibilityLabel={spoken(label, data)}
      accessibilityRole="image"
      onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}
    >
      <Svg height={plot.height} width="100%">
        {plot.ticks.map((tick) => (
          <Fragment key={tick.value}>
            {node.props.showGrid === false ? null : (
              <Line x1={plot.left} x2={right} y1={tick.y} y2={tick.y} stroke={colors.border} />
            )}
            <SvgText {...text} textAnchor="end" x={plot.left - 6} y={tick.y + 4}>
              {tick.label}
            </SvgText>
          </Fragment>
        ))}
        <Polyline
          fill="none"
          points={plot.points.map(({ x, y }) => `${x},${y}`).join(' ')}
          stroke={line}
          strokeWidth={richNumber(node, 'strokeWidth', iconStroke.regular)}
        />
        {withKeys(plot.labels, (entry) => entry.label).map(({ key, item }) => (
          <SvgText key={key} {...text} textAnchor="middle" x={item.x} y={plot.labelY}>
            {item.label}
          </SvgText>
        ))}
        {withKeys(plot.points, (point) => point.label).map(({ key, item }) => (
          <Fragment key={key}>
            {node.props.showPoints === false ? null : (
              <Circle cx={item.x} cy={item.y} fill={line} r={richNumber(node, 'pointRadius', 3)} />
            )}
            {plot.showValues ? (
              <SvgText {...text} fill={colors.textPrimary} textAnchor="middle" x={item.x} y={item.y - 10}>
                {String(item.value)}
              </SvgText>
            ) : null}
          </Fragment>
        ))}
      </Svg>
    </View>
  )
}

/** Amounts side by side, the largest as long as there is room. */
export function AnswerBars({ data, label }: ChartProps) {
  const styles = useThemedStyles(createStyles)
  // Signs are dropped, so a negative amount has a bar as long as its positive twin and only the
  // number beside it shows the sign. For 4, -8 and 2 the largest is 8 and the bars take 50%, 100%
  // and 25%. The tiny lower bound matters when all amounts are zero: 0 divided by it is 0%, where
  // 0 / 0 would be NaN.
  const largest = Math.max(...data.map(({ value }) => Math.abs(value)), Number.MIN_VALUE)
  return (
    <View accessible accessibilityLabel={spoken(label, data)} accessibilityRole="image" style={{ gap: spacing.md }}>
      {withKeys(data, (point) => point.label).map(({ key, item }) => (
        <View key={key} style={{ gap: spacing.xs }}>
          <View style={styles.row}>
            <Text style={styles.label}>{item.label}</Text>
            <Text style={styles.label}>{String(item.value)}</Text>
          </View>
          <View style={styles.track}>
            <View style={[styles.bar, { width: `${(Math.abs(item.value) / largest) * 100}%` }]} />
          </View>
        </View>
      ))}
    </View>
  )
}

/**
 * Tabular digits all have the same width, which keeps the numbers aligned from row to row. The
 * track hides its overflow so that the square bar follows its rounded corners.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { flexDirection: 'row', justifyContent: 'space-between', gap: spacing.md },
    label: { ...textStyles.footnote, color: colors.textPrimary, fontVariant: ['tabular-nums'] },
    track: { height: 8, overflow: 'hidden', borderRadius: radius.micro, backgroundColor: colors.surfaceChip },
    bar: { height: '100%', backgroundColor: colors.textSecondary },
  }) as const
