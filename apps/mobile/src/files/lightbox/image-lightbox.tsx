import { type ComponentRef, useCallback, useMemo, useRef, useState } from 'react'
import { ScrollView, useWindowDimensions, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import { Modal } from '@/platform/views/modal'
import { imageMimeForUriFallback } from '@/sessions/composer/annotations/annotation-burn-in'
import { AnnotationToolbar, LightboxHeader } from './lightbox-chrome'
import { LightboxPage, type NaturalSize } from './lightbox-page'
import type { LightboxAnnotation, LightboxImage } from './lightbox-types'
import { useAnnotationStrokes } from './use-annotation-strokes'

interface ImageLightboxProps {
  images: readonly LightboxImage[]
  initialImageKey?: string
  initialUrl?: string
  onClose: () => void
  annotation?: LightboxAnnotation
}

/** Pictures over the whole screen, one beside the other. */
export function ImageLightbox(props: ImageLightboxProps) {
  const { initialImageKey, initialUrl, onClose, annotation } = props
  // One that comes in later, such as a finished upload, would push the others aside under the user's eyes.
  const [images] = useState(props.images)
  const { t } = useTranslation()
  const { width, height } = useWindowDimensions()
  const [index, setIndex] = useState(() =>
    Math.max(
      0,
      images.findIndex(({ key, url }) => (initialImageKey ? key === initialImageKey : url === initialUrl)),
    ),
  )
  const image = images[Math.min(index, images.length - 1)]
  // Where the pages begin in a window of this width. Told again while a finger turns them, they would jump under it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the picture in front counts only when the width changes
  const start = useMemo(() => ({ x: index * width, y: 0 }), [width])
  // Browsers know no first offset.
  const openAtStart = useCallback(
    (pager: ComponentRef<typeof ScrollView> | null) => pager?.scrollTo({ ...start, animated: false }),
    [start],
  )
  const [sizes, setSizes] = useState<Readonly<Record<string, NaturalSize>>>({})
  const [isAnnotating, setAnnotating] = useState(false)
  const [isBusy, setBusy] = useState(false)
  const [isChromeShown, setChromeShown] = useState(true)
  const isAsking = useRef(false)
  const strokesOf = (of: LightboxImage | undefined) => (of && annotation?.initialStrokesFor?.(of)) ?? NONE
  const drawn = useAnnotationStrokes(strokesOf(image))
  if (!image) return null

  async function submit(): Promise<void> {
    if (!annotation || !image || isBusy) return
    setBusy(true)
    try {
      const size = sizes[image.key]
      await annotation.onSubmit(image, image.url, drawn.strokes, {
        mimeType: image.payload.media.mimeType ?? imageMimeForUriFallback(image.url),
        ...(size && { naturalWidth: size.width, naturalHeight: size.height }),
      })
      onClose()
    } catch {
      // Who took the marks has told the user why they were not kept; they are still here.
    } finally {
      setBusy(false)
    }
  }

  function requestClose(): void {
    if (isBusy || isAsking.current) return
    if (!drawn.isChanged) {
      onClose()
      return
    }
    isAsking.current = true
    const answer = (action?: () => void) => () => {
      isAsking.current = false
      action?.()
    }
    showAlert({
      title: t('message.lightbox.discardAnnotationTitle'),
      message: t('message.lightbox.discardAnnotationBody'),
      buttons: [
        { label: t('message.lightbox.continueAnnotating'), style: 'cancel', onPress: answer() },
        { label: t('message.lightbox.discardAnnotation'), style: 'destructive', onPress: answer(onClose) },
        ...(annotation ? [{ label: annotation.submitLabel, onPress: answer(() => void submit()) }] : []),
      ],
      onDismiss: answer(),
    })
  }

  function turnTo(next: number): void {
    if (next === index || !images[next]) return
    setIndex(next)
    drawn.reset(strokesOf(images[next]))
  }

  return (
    <Modal animationType="fade" onRequestClose={requestClose} statusBarTranslucent visible>
      <View style={{ flex: 1, backgroundColor: '#000000' }} testID="message.imageLightbox">
        <ScrollView
          key={width}
          ref={openAtStart}
          horizontal
          pagingEnabled
          // Marks belong to one picture: they are kept or given up before the next one.
          scrollEnabled={!isAnnotating && !drawn.isChanged}
          showsHorizontalScrollIndicator={false}
          contentOffset={start}
          onScroll={({ nativeEvent }) => turnTo(Math.round(nativeEvent.contentOffset.x / width))}
          scrollEventThrottle={32}
        >
          {images.map((item, at) => (
            <LightboxPage
              key={item.key}
              image={item}
              width={width}
              height={height}
              naturalSize={sizes[item.key] ?? null}
              onNaturalSize={(size) => setSizes((known) => ({ ...known, [item.key]: size }))}
              strokes={at === index ? drawn.strokes : strokesOf(item)}
              annotating={isAnnotating && at === index && !isBusy}
              onStroke={drawn.add}
              onToggleChrome={() => setChromeShown((shown) => !shown)}
            />
          ))}
        </ScrollView>
        {isChromeShown || isAnnotating ? (
          <LightboxHeader
            title={image.title}
            onClose={requestClose}
            annotating={isAnnotating}
            onAnnotate={annotation && sizes[image.key] ? () => setAnnotating((on) => !on) : undefined}
          />
        ) : null}
        {annotation && (isAnnotating || drawn.isChanged) ? (
          <AnnotationToolbar
            submitLabel={annotation.submitLabel}
            undo={drawn.undo}
            redo={drawn.redo}
            onSubmit={drawn.isChanged ? () => void submit() : undefined}
            busy={isBusy}
          />
        ) : null}
      </View>
    </Modal>
  )
}

const NONE: readonly never[] = []
