import { Image } from 'expo-image'
import { useRef, useState } from 'react'
import { type GestureResponderEvent, StyleSheet, View } from 'react-native'
import Svg, { Path } from 'react-native-svg'
import { useTranslation } from '@/i18n/use-translation'
import { useViewUri } from '@/platform/files/view-uri'
import {
  ANNOTATION_OUTLINE_COLOR,
  ANNOTATION_STROKE_COLOR,
  type AnnotationStroke,
  annotationBaseRect,
  annotationOutlineWidth,
  annotationStrokeToSvgPath,
  annotationStrokeWidth,
} from '@/sessions/composer/annotations/annotation-strokes'
import { activePalettes } from '@/theme/palettes'
import { iconSize, textStyles } from '@/theme/tokens'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import type { LightboxImage } from './lightbox-types'
import { createStrokeRecorder } from './stroke-recorder'

export interface NaturalSize {
  width: number
  height: number
}

interface LightboxPageProps {
  image: LightboxImage
  width: number
  height: number
  naturalSize: NaturalSize | null
  onNaturalSize: (size: NaturalSize) => void
  strokes: readonly AnnotationStroke[]
  annotating: boolean
  onStroke: (stroke: AnnotationStroke) => void
  onToggleChrome: () => void
}

/** One picture, as large as it fits, with what is drawn on it. */
export function LightboxPage(props: LightboxPageProps) {
  const { image, width, height, naturalSize, annotating, onStroke } = props
  const { t } = useTranslation()
  const address = useViewUri(image.url)
  const [hasFailed, setFailed] = useState(false)
  const [draft, setDraft] = useState<AnnotationStroke | null>(null)
  const [recorder] = useState(createStrokeRecorder)
  const isDrawing = useRef(false)
  const rect = naturalSize && annotationBaseRect(width, height, naturalSize.width, naturalSize.height)

  const pointOf = ({ nativeEvent }: GestureResponderEvent) => ({ x: nativeEvent.pageX % width, y: nativeEvent.pageY })
  const end = (isComplete: boolean) => {
    if (!isDrawing.current) return
    isDrawing.current = false
    const stroke = recorder.end(isComplete)
    setDraft(null)
    if (stroke) onStroke(stroke)
  }
  const drawing = {
    onStartShouldSetResponder: () => true,
    onResponderTerminationRequest: () => !annotating,
    onResponderGrant(event: GestureResponderEvent) {
      if (!annotating || !rect) return
      isDrawing.current = true
      setDraft(recorder.start(pointOf(event), rect))
    },
    onResponderMove(event: GestureResponderEvent) {
      if (!isDrawing.current || !rect) return
      if (event.nativeEvent.touches.length > 1) return end(false)
      const next = recorder.move(pointOf(event), rect)
      if (next) setDraft(next)
    },
    onResponderRelease() {
      if (annotating) end(true)
      else props.onToggleChrome()
    },
    onResponderTerminate: () => end(false),
  }
  return (
    <View {...drawing} accessibilityLabel={image.title} style={{ width, height }} testID="message.imageLightboxPage">
      {address && !hasFailed ? (
        <Image
          contentFit="contain"
          onError={() => setFailed(true)}
          onLoad={({ source }) => props.onNaturalSize({ width: source.width, height: source.height })}
          pointerEvents="none"
          source={{ uri: address }}
          style={StyleSheet.absoluteFill}
        />
      ) : null}
      {naturalSize && rect ? (
        <StrokeLayer strokes={draft ? [...props.strokes, draft] : props.strokes} size={naturalSize} rect={rect} />
      ) : (
        <View pointerEvents="none" style={styles.waiting}>
          {hasFailed ? (
            <Text style={styles.text}>{t('message.lightbox.loadFailed')}</Text>
          ) : (
            <Spinner size={iconSize.xl} color={styles.text.color} />
          )}
        </View>
      )}
    </View>
  )
}

interface StrokeLayerProps {
  strokes: readonly AnnotationStroke[]
  size: NaturalSize
  rect: { left: number; top: number; width: number; height: number }
}

/** The same lines as they will be burnt in: by the picture's own pixels, all outlines first. */
function StrokeLayer({ strokes, size: { width, height }, rect }: StrokeLayerProps) {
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

const styles = {
  waiting: { position: 'absolute', inset: 0, alignItems: 'center', justifyContent: 'center' },
  text: { ...textStyles.body, color: activePalettes.dark.textPrimary },
} as const
