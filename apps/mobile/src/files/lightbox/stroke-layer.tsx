import { View } from 'react-native'
import Svg, { Path } from 'react-native-svg'
import {
  ANNOTATION_OUTLINE_COLOR,
  ANNOTATION_STROKE_COLOR,
  type AnnotationRect,
  type AnnotationStroke,
  annotationOutlineWidth,
  annotationStrokeToSvgPath,
  annotationStrokeWidth,
} from './annotation-strokes'

interface StrokeLayerProps {
  strokes: readonly AnnotationStroke[]
  /** Of the picture itself. */
  size: { width: number; height: number }
  rect: AnnotationRect
}

/** The same lines as they will be burnt in: by the picture's own pixels, all outlines first. */
export function StrokeLayer({ strokes, size: { width, height }, rect }: StrokeLayerProps) {
  if (strokes.length === 0) return null
  const strokeWidth = annotationStrokeWidth(width, height)
  const paths = strokes.map((stroke) => annotationStrokeToSvgPath(stroke, width, height))
  const pass = (color: string, lineWidth: number) =>
    paths.map((path, at) => (
      <Path
        // biome-ignore lint/suspicious/noArrayIndexKey: strokes are only added and taken away at the end
        key={`${color}${at}`}
        d={path}
        fill="none"
        stroke={color}
        strokeLinecap="round"
        strokeLinejoin="round"
        strokeWidth={lineWidth}
      />
    ))
  return (
    <View pointerEvents="none" style={{ position: 'absolute', ...rect }} testID="message.imageLightboxStrokes">
      <Svg width="100%" height="100%" viewBox={`0 0 ${width} ${height}`}>
        {pass(ANNOTATION_OUTLINE_COLOR, annotationOutlineWidth(strokeWidth))}
        {pass(ANNOTATION_STROKE_COLOR, strokeWidth)}
      </Svg>
    </View>
  )
}
