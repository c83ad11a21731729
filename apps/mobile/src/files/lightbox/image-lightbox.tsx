/*
 * Shows a fixed set of pictures side by side in a paging scroll view inside a modal, and owns the
 * state the pages share: which picture is in front, what has loaded, zoom, drawing and submitting.
 * A page reports its loaded picture through onShown, and that record is what opens sharing and
 * drawing. Finished strokes come back from the page into one history, which is reset to the next
 * picture's strokes when the page turns. Paging is locked while the user draws, has changed
 * strokes or is zoomed in, and closing with changed strokes asks first.
 */
import { type ComponentRef, useCallback, useMemo, useRef, useState } from 'react'
import { ScrollView, useWindowDimensions } from 'react-native'
import { GestureHandlerRootView } from 'react-native-gesture-handler'
import { useTranslation } from '@/i18n/use-translation'
import { imageMimeForUriFallback } from '@/labels/remote-file-names'
import { showAlert } from '@/platform/device/alerts'
import { Modal } from '@/platform/views/modal'
import { sharePicture } from '../transfers/share-picture'
import { canAnnotateImageMime } from './annotation-strokes'
import { AnnotationToolbar, LightboxHeader } from './lightbox-chrome'
import { LightboxPage, type ShownPicture } from './lightbox-page'
import type { LightboxAnnotation, LightboxImage } from './lightbox-types'
import { useAnnotationStrokes } from './use-annotation-strokes'
import type { ResolvePicture } from './use-lightbox-picture'

interface ImageLightboxProps {
  images: readonly LightboxImage[]
  /**
   * Wins over initialUrl when it is given and not empty. If nothing matches, findIndex yields -1
   * and the first picture opens.
   */
  initialImageKey?: string
  initialUrl?: string
  onClose: () => void
  annotation?: LightboxAnnotation
  /** For pictures that lie on a computer. */
  onResolveRemoteMedia?: ResolvePicture
}

/** Pictures over the whole screen, one beside the other. */
export function ImageLightbox(props: ImageLightboxProps) {
  const { initialImageKey, initialUrl, onClose, annotation } = props
  // One that comes in later, such as a finished upload, would push the others aside under the user's eyes.
  const [images] = useState(props.images)
  const { t } = useTranslation()
  // The width is also the scroll view's key, so a rotation mounts the pages anew at the picture in
  // front. What they have loaded survives, because it is kept up here.
  const { width, height } = useWindowDimensions()
  const [index, setIndex] = useState(() =>
    Math.max(
      0,
      images.findIndex(({ key, url }) => (initialImageKey ? key === initialImageKey : url === initialUrl)),
    ),
  )
  // Undefined only for an empty gallery, where the index becomes -1. The component then renders
  // nothing, but only after all hooks have run.
  const image = images[Math.min(index, images.length - 1)]
  // Where the pages begin in a window of this width. Told again while a finger turns them, they would jump under it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the picture in front counts only when the width changes
  const start = useMemo(() => ({ x: index * width, y: 0 }), [width])
  // Browsers know no first offset.
  const openAtStart = useCallback(
    (pager: ComponentRef<typeof ScrollView> | null) => pager?.scrollTo({ ...start, animated: false }),
    [start],
  )
  // By image key. An entry appears once the full picture has loaded.
  const [pictures, setPictures] = useState<Readonly<Record<string, ShownPicture>>>({})
  const [isZoomed, setZoomed] = useState(false)
  const [isSharing, setSharing] = useState(false)
  const [isAnnotating, setAnnotating] = useState(false)
  const [isBusy, setBusy] = useState(false)
  // The header ignores this while drawing, as taps are switched off then and could not bring it
  // back.
  const [isChromeShown, setChromeShown] = useState(true)
  const toggleChrome = useCallback(() => setChromeShown((shown) => !shown), [])
  // A ref, so that a second close request sees it at once, without waiting for a render.
  const isAsking = useRef(false)
  // Asked again on each render, and strokes are compared by reference. initialStrokesFor must
  // therefore hand out the same stroke objects each time, or an untouched picture would count as
  // changed.
  const strokesOf = (of: LightboxImage | undefined) => (of && annotation?.initialStrokesFor?.(of)) ?? NONE
  const drawn = useAnnotationStrokes(strokesOf(image))
  if (!image) return null
  const mimeType = image.payload.media.mimeType ?? imageMimeForUriFallback(image.url)
  // A type outside image/ is passed on as null, which counts as unknown and may be drawn on. So
  // application/octet-stream passes here, while image/gif does not.
  const mayDraw =
    annotation && pictures[image.key] && canAnnotateImageMime(mimeType.startsWith('image/') ? mimeType : null)

  async function submit(): Promise<void> {
    if (!annotation || !image || isBusy) return
    setBusy(true)
    try {
      const picture = pictures[image.key]
      // If the picture has not loaded, its plain URL goes along and the natural sizes are left
      // out.
      await annotation.onSubmit(image, picture?.uri ?? image.url, drawn.strokes, {
        mimeType,
        ...(picture && { naturalWidth: picture.width, naturalHeight: picture.height }),
      })
      onClose()
    } catch {
      // Who took the marks has told the user why they were not kept; they are still here.
    } finally {
      setBusy(false)
    }
  }

  async function share(): Promise<void> {
    const picture = image && pictures[image.key]
    if (!picture || !image) return
    setSharing(true)
    // A failure ends in an alert here, so the next line still runs and the share button gets its
    // action back.
    await sharePicture(picture.uri, image.title, image.payload.media.mimeType).catch(() =>
      showAlert({ title: t('files.browser.shareFailed') }),
    )
    setSharing(false)
  }

  // The close button, the system's request and a thrown picture all end here. Nothing happens
  // while a submit runs or the question is already open.
  function requestClose(): void {
    if (isBusy || isAsking.current) return
    if (!drawn.isChanged) {
      onClose()
      return
    }
    isAsking.current = true
    // Lowers the flag on each way out of the alert before acting; if it stayed up, no later
    // request could close the viewer.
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

  // Runs on scroll events, with the page that fills more than half the window: at width 400,
  // offset 590 gives page 1 and 610 gives page 2. A pull beyond either end finds no image and is
  // ignored.
  function turnTo(next: number): void {
    if (next === index || !images[next]) return
    setIndex(next)
    setZoomed(false)
    drawn.reset(strokesOf(images[next]))
  }

  return (
    <Modal animationType="fade" onRequestClose={requestClose} statusBarTranslucent visible>
      {/* A layer of its own has a root of its own. */}
      <GestureHandlerRootView style={{ flex: 1, backgroundColor: '#000000' }} testID="message.imageLightbox">
        <ScrollView
          key={width}
          ref={openAtStart}
          horizontal
          pagingEnabled
          // Marks belong to one picture: they are kept or given up before the next one.
          scrollEnabled={!isAnnotating && !drawn.isChanged && !isZoomed}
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
              isNear={Math.abs(at - index) <= 1}
              shown={pictures[item.key] ?? null}
              onShown={(shown) => setPictures((known) => ({ ...known, [item.key]: shown }))}
              onResolve={props.onResolveRemoteMedia}
              strokes={at === index ? drawn.strokes : strokesOf(item)}
              annotating={isAnnotating && at === index && !isBusy}
              onStroke={drawn.add}
              onToggleChrome={toggleChrome}
              onZoomChange={setZoomed}
              onThrownAway={requestClose}
            />
          ))}
        </ScrollView>
        {isChromeShown || isAnnotating ? (
          <LightboxHeader
            title={image.title}
            onClose={requestClose}
            annotating={isAnnotating}
            onShare={pictures[image.key] && !isSharing ? () => void share() : undefined}
            onAnnotate={mayDraw ? () => setAnnotating((on) => !on) : undefined}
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
      </GestureHandlerRootView>
    </Modal>
  )
}

/**
 * Read only when the component renders, so it may stand below it.
 */
const NONE: readonly never[] = []
