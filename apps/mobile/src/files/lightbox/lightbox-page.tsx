/*
 * Loads one picture, lets it be zoomed or thrown away, and records the strokes drawn on it. The
 * loaded image reports its natural size to the parent, which hands it back as shown; from that
 * comes the rectangle the picture fills, and only then do gestures and drawing work. Touches pass
 * through the recorder into a draft, and a finished stroke goes to the parent, which returns it
 * among the strokes.
 */
import { Image } from 'expo-image'
import { useEffect, useRef, useState } from 'react'
import { type GestureResponderEvent, StyleSheet, View } from 'react-native'
import { GestureDetector } from 'react-native-gesture-handler'
import Animated from 'react-native-reanimated'
import { useTranslation } from '@/i18n/use-translation'
import { useViewUri } from '@/platform/files/view-uri'
import { activePalettes } from '@/theme/palettes'
import { iconSize, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { type AnnotationStroke, annotationBaseRect } from './annotation-strokes'
import type { LightboxImage } from './lightbox-types'
import { StrokeLayer } from './stroke-layer'
import { createStrokeRecorder } from './stroke-recorder'
import { type ResolvePicture, useLightboxPicture } from './use-lightbox-picture'
import { usePictureZoom } from './use-picture-zoom'

/**
 * As the loaded image reports it, not as it is laid out on the screen.
 */
export interface NaturalSize {
  width: number
  height: number
}
/** A picture as it stands on the screen. */
export interface ShownPicture extends NaturalSize {
  /**
   * The address before useViewUri has turned it into one for display; sharing and submitting get
   * this one.
   */
  uri: string
}

interface LightboxPageProps {
  image: LightboxImage
  width: number
  height: number
  /** It is in front, or beside what is. */
  isNear: boolean
  /**
   * Null until this picture has loaded. The parent keeps it, so it outlives the page.
   */
  shown: ShownPicture | null
  onShown: (shown: ShownPicture) => void
  onResolve?: ResolvePicture
  strokes: readonly AnnotationStroke[]
  annotating: boolean
  onStroke: (stroke: AnnotationStroke) => void
  onToggleChrome: () => void
  onZoomChange: (isZoomed: boolean) => void
  onThrownAway: () => void
}

/** One picture, with what is drawn on it. It can be enlarged, moved and thrown away. */
export function LightboxPage(props: LightboxPageProps) {
  const { image, width, height, shown, annotating } = props
  const { t } = useTranslation()
  const { uri, failure, noteFailed, retry } = useLightboxPicture(image.url, props.isNear, props.onResolve)
  const address = useViewUri(uri)
  // No longer asked for once the full picture is there. The hook itself must still run on each
  // render.
  const thumbnail = useViewUri(shown ? null : image.thumbnail)
  // A picture of 800 by 400 on a page of 400 by 800 is scaled by 0.5 and lies 400 by 200, with its
  // top at 300.
  const rect = shown && annotationBaseRect(width, height, shown.width, shown.height)
  // Until the natural size is known, the page's size stands in for the picture's and all gestures
  // are locked.
  const { gesture, style, isZoomed, reset } = usePictureZoom({
    page: { width, height },
    displayed: rect ?? { width, height },
    isLocked: annotating || !rect,
    onZoomChange: props.onZoomChange,
    onTap: props.onToggleChrome,
    onThrownAway: props.onThrownAway,
  })
  const { drawing, draft } = useDrawing(props, rect)
  // Touches are mapped through the rectangle of the picture at rest. If it stayed enlarged,
  // strokes would land away from the finger.
  useEffect(() => {
    if (annotating) reset()
  }, [annotating, reset])
  // Pictures and strokes share one animated layer, so marks follow each zoom and move. It takes no
  // touches; they reach the view around it, which has the drawing handlers only while annotating.
  return (
    // While the whole picture is in sight, a finger that goes sideways turns the page.
    <GestureDetector gesture={gesture} touchAction={isZoomed ? 'none' : 'pan-x'}>
      <View
        {...(annotating && drawing)}
        accessibilityLabel={image.title}
        style={{ width, height, overflow: 'hidden' }}
        testID="message.imageLightboxPage"
      >
        <Animated.View pointerEvents="none" style={[StyleSheet.absoluteFill, style]}>
          {thumbnail && !failure ? (
            <Image contentFit="contain" source={{ uri: thumbnail }} style={StyleSheet.absoluteFill} />
          ) : null}
          {address && !failure ? (
            <Image
              contentFit="contain"
              onError={noteFailed}
              onLoad={({ source }) => props.onShown({ uri: uri ?? '', width: source.width, height: source.height })}
              source={{ uri: address }}
              style={StyleSheet.absoluteFill}
              testID="message.imageLightboxPicture"
            />
          ) : null}
          {shown && rect ? (
            <StrokeLayer strokes={draft ? [...props.strokes, draft] : props.strokes} size={shown} rect={rect} />
          ) : null}
        </Animated.View>
        {shown && !failure ? null : (
          <View pointerEvents="box-none" style={styles.waiting}>
            {failure ? (
              <>
                <Text style={styles.text}>{t(failure)}</Text>
                {props.onResolve ? (
                  <MainWindowActionButton
                    action={{
                      label: t('message.lightbox.retry'),
                      onPress: retry,
                      testID: 'message.imageLightboxRetryButton',
                    }}
                  />
                ) : null}
              </>
            ) : (
              <Spinner size={iconSize.xl} color={styles.text.color} />
            )}
          </View>
        )}
      </View>
    </GestureDetector>
  )
}

/** Follows one finger across the picture while marks are drawn. */
function useDrawing(
  { width, onStroke }: Pick<LightboxPageProps, 'width' | 'onStroke'>,
  rect: ReturnType<typeof annotationBaseRect>,
) {
  const [draft, setDraft] = useState<AnnotationStroke | null>(null)
  // The initializer makes one recorder for the life of the page; it carries the running stroke
  // from one event to the next.
  const [recorder] = useState(createStrokeRecorder)
  // A ref, because several touch events can arrive before the next render.
  const isDrawing = useRef(false)
  // The remainder brings x back into a single page: at width 400, a pageX of 1010 becomes 210.
  const pointOf = ({ nativeEvent }: GestureResponderEvent) => ({ x: nativeEvent.pageX % width, y: nativeEvent.pageY })
  // Release, takeover and a second finger all lead here, and only the first of them counts. The
  // recorder returns null for a mark too short to keep.
  const end = (isComplete: boolean) => {
    if (!isDrawing.current) return
    isDrawing.current = false
    const stroke = recorder.end(isComplete)
    setDraft(null)
    if (stroke) onStroke(stroke)
  }
  // Once drawing has the finger, requests from other views to take it over are refused.
  const drawing = {
    onStartShouldSetResponder: () => true,
    onResponderTerminationRequest: () => false,
    onResponderGrant(event: GestureResponderEvent) {
      if (!rect) return
      isDrawing.current = true
      setDraft(recorder.start(pointOf(event), rect))
    },
    onResponderMove(event: GestureResponderEvent) {
      if (!isDrawing.current || !rect) return
      // Ends the stroke as interrupted: under 12 screen points of travel it is dropped, otherwise
      // it is kept.
      if (event.nativeEvent.touches.length > 1) return end(false)
      // Null when the finger has moved too little for a new point, which spares a render.
      const next = recorder.move(pointOf(event), rect)
      if (next) setDraft(next)
    },
    onResponderRelease: () => end(true),
    onResponderTerminate: () => end(false),
  }
  return { drawing, draft }
}

const styles = {
  waiting: { position: 'absolute', inset: 0, alignItems: 'center', justifyContent: 'center', gap: spacing.lg },
  text: { ...textStyles.body, textAlign: 'center', color: activePalettes.dark.textPrimary },
} as const
