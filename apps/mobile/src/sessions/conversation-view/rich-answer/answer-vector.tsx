/*
 * Draws a vector node with react-native-svg. `richVector` gives the view box and the shapes; the
 * view measures its own width, and its height follows from the proportions of the box within the
 * limits of the style.
 */
import { useState } from 'react'
import { View } from 'react-native'
import Svg, { Circle, Ellipse, Line, Path, Polygon, Polyline, Rect, Text as SvgText } from 'react-native-svg'
import { withKeys } from '@/lib/with-keys'
import type { RichNode } from '../../rich-text/rich-answers/rich-answer-nodes'
import {
  type RichPalette,
  type RichStyle,
  type RichVectorShape,
  richVector,
} from '../../rich-text/rich-answers/rich-answer-style'
import { richString } from '../../rich-text/rich-answers/rich-answer-values'

/**
 * Text is not in this table because it has content between its tags; `VectorShape` handles it
 * before looking here.
 */
const SHAPES = {
  path: Path,
  rect: Rect,
  circle: Circle,
  ellipse: Ellipse,
  line: Line,
  polyline: Polyline,
  polygon: Polygon,
}

interface AnswerVectorProps {
  node: RichNode
  palette: RichPalette
  style: RichStyle
}

/** A drawing out of plain shapes, as wide as there is room. */
export function AnswerVector({ node, palette, style }: AnswerVectorProps) {
  const [width, setWidth] = useState(0)
  const { viewBox, shapes } = richVector(node, palette)
  // The first two numbers are the origin and are skipped. '0 0 400 200' gives 400 by 200, and the
  // defaults step in when a number is absent.
  const [, , boxWidth = 640, boxHeight = 360] = viewBox.split(/[\s,]+/).map(Number)
  const limit = (name: string, otherwise: number) =>
    typeof style[name] === 'number' ? (style[name] as number) : otherwise
  // A width of 320 and a box of 640 by 360 give 180. A numeric `height` replaces that, `minHeight`
  // can raise it, and `maxHeight` has the last word.
  const natural = limit('height', (width * boxHeight) / boxWidth)
  const height = Math.min(limit('maxHeight', Number.POSITIVE_INFINITY), Math.max(limit('minHeight', 0), natural))
  return (
    <View
      accessible
      accessibilityLabel={richString(node, 'label') || richString(node, 'alt')}
      accessibilityRole="image"
      onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}
      style={{ width: '100%', height }}
    >
      <Svg fill={palette.primary} height={height} viewBox={viewBox} width={width}>
        {withKeys(shapes, ({ type }) => type).map(({ key, item }) => (
          <VectorShape key={key} shape={item} />
        ))}
      </Svg>
    </View>
  )
}

function VectorShape({ shape }: { shape: RichVectorShape }) {
  if (shape.type === 'text') return <SvgText {...shape.props}>{shape.text}</SvgText>
  const Shape = SHAPES[shape.type] as typeof Path
  return <Shape {...shape.props} />
}
