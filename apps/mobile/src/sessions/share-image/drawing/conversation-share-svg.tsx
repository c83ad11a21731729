/*
 * Lays the messages out, draws them as SVG in a view nobody sees and turns the drawing into a PNG
 * on request. The first layout holds every picture, and a hidden image for each address tells the
 * gate whether it could be decoded. When the gate settles, or the export stops waiting, the set of
 * ready pictures goes into state and the layout is built anew without the others. A tiny view that
 * mounts with that state reports its own layout, and this starts the capture. Before `exportPng`
 * has been called the export stays idle.
 */
import { type Ref, useEffect, useImperativeHandle, useMemo, useRef, useState } from 'react'
import { Image, PixelRatio, StyleSheet, View } from 'react-native'
import Svg, { G, Rect, Image as SvgImage, Text as SvgText } from 'react-native-svg'
import { BRAND_LETTERING, BrandLettering } from '@/auth/login/quenmar-brand'
import { withKeys } from '@/lib/with-keys'
import { captureDrawing, drawnFonts, isPictureDecoded } from '@/platform/screen/drawing'
import {
  buildConversationShareSvgLayout,
  type ConversationShareSvgLayout,
  conversationShareSvgRenderSize,
  SHARE_FOOTER_HEIGHT,
} from '../layout/picture-layout'
import type { ConversationShareColors } from '../layout/shapes'
import type { ConversationShareMessage } from '../records/share-message'
import { createConversationShareAssetGate } from './asset-gate'
import { CONTENT_TOO_LARGE, PictureExport } from './picture-export'
import { ShareVectorView, SvgBubbleView } from './svg-parts'

export interface ConversationShareHandle {
  /** The picture in base64. */
  exportPng(): Promise<string>
}

interface ConversationShareSvgProps {
  messages: readonly ConversationShareMessage[]
  allShareableIds: readonly string[]
  colors: ConversationShareColors
  width: number
  ref: Ref<ConversationShareHandle>
}

/** Draws the messages out of sight. It makes one picture; another one needs another drawing. */
export function ConversationShareSvg({ messages, allShareableIds, colors, width, ref }: ConversationShareSvgProps) {
  const surface = useRef<Svg>(null)
  /** Null until all have been decoded or given up. */
  const [ready, setReady] = useState<ReadonlySet<string> | null>(null)
  // Runs again when `ready` is set. An attached picture that failed then becomes a line with its
  // name, so the height may change between the two layouts.
  const layout = useMemo(
    () => buildConversationShareSvgLayout({ allShareableIds, colors, messages: withDecoded(messages, ready), width }),
    [allShareableIds, colors, messages, ready, width],
  )
  // Taken once, from the layout in which no picture is missing yet. The set matters: an address
  // shown twice needs one probe, and it serves as the React key.
  const [pictures] = useState(() => [...new Set(layout.images.map(({ uri }) => uri))])
  const [gate] = useState(() => createConversationShareAssetGate(pictures))
  // Made in a state initializer, so that the promise and the timers outlive each render. The ref
  // is read when the capture runs, because nothing is mounted yet at this point.
  const [work] = useState(
    () =>
      new PictureExport({
        gate,
        drawWith: setReady,
        capture: () => surface.current && captureDrawing(surface.current),
      }),
  )
  const size = conversationShareSvgRenderSize(layout, PixelRatio.get())
  const { sourceTooLarge } = size
  // Unmounting rejects an export that is under way and clears its timers; one that never started
  // is left alone.
  useEffect(() => () => work.cancel(), [work])
  useImperativeHandle(
    ref,
    () => ({
      // Refuses before any timer runs. `drawn` is told the size again, since the second layout is
      // measured anew.
      exportPng: () => (sourceTooLarge ? Promise.reject(new Error(CONTENT_TOO_LARGE)) : work.start()),
    }),
    [work, sourceTooLarge],
  )
  // Loading alone doesn't count: the platform is asked whether the picture is decoded before the
  // gate hears of it.
  const noteLoaded = async (uri: string) => {
    if (await isPictureDecoded(uri)) gate.markReady(uri)
    else gate.markFailed(uri)
  }
  // Width and height are rounded down separately and may miss the proportions of the view box by a
  // fraction. Without `preserveAspectRatio="none"` that would leave a thin margin.
  return (
    <View
      accessibilityElementsHidden
      aria-hidden
      importantForAccessibility="no-hide-descendants"
      pointerEvents="none"
      style={styles.hidden}
    >
      {sourceTooLarge
        ? null
        : pictures.map((uri) => (
            <Image
              key={uri}
              fadeDuration={0}
              onError={() => gate.markFailed(uri)}
              onLoad={() => void noteLoaded(uri)}
              source={{ uri }}
              style={styles.probe}
            />
          ))}
      <Svg
        ref={surface}
        preserveAspectRatio="none"
        height={size.height}
        viewBox={`0 0 ${layout.width} ${layout.height}`}
        width={size.width}
      >
        <Rect fill={colors.background} height={layout.height} width={layout.width} />
        {sourceTooLarge ? null : <Drawing layout={layout} />}
      </Svg>
      {ready ? <View onLayout={() => work.drawn(sourceTooLarge)} style={styles.probe} /> : null}
    </View>
  )
}

/** Of each message only those pictures that can be seen. */
function withDecoded(
  messages: readonly ConversationShareMessage[],
  ready: ReadonlySet<string> | null,
): readonly ConversationShareMessage[] {
  // While decoding goes on everything stays in, or no probe would be made for it.
  if (!ready) return messages
  return messages.map((message) => ({
    ...message,
    images: new Map([...(message.images ?? [])].filter(([, { uri }]) => ready.has(uri))),
  }))
}

const ELLIPSIS_SIZE = 20

/**
 * What comes later covers what came before: bubbles, then pictures, then the overlays that belong
 * on top of pictures. This is why overlays are taken out of their bubbles and drawn here.
 */
function Drawing({ layout }: { layout: ConversationShareSvgLayout }) {
  const { width, bubbles, images, gaps, footerY } = layout
  const overlays = bubbles.flatMap(({ vectors = [] }) => vectors.filter(({ overlay }) => overlay))
  // The lettering is scaled until its mark is as high as the footer, then centred by its scaled
  // width.
  const scale = SHARE_FOOTER_HEIGHT / BRAND_LETTERING.markHeight
  const left = (width - BRAND_LETTERING.width * scale) / 2
  return (
    <G>
      {gaps.map(({ color, y }) => (
        <SvgText
          key={y}
          fill={color}
          fontFamily={drawnFonts.text}
          fontSize={ELLIPSIS_SIZE}
          textAnchor="middle"
          x={width / 2}
          y={y}
        >
          ⋯
        </SvgText>
      ))}
      {withKeys(bubbles, () => 'bubble').map(({ key, item }, at) => (
        <SvgBubbleView key={key} bubble={item} clipPrefix={`conversation-share-${at}`} />
      ))}
      {withKeys(images, () => 'image').map(({ key, item: { uri, ...box } }) => (
        <SvgImage key={key} {...box} href={uri} preserveAspectRatio="xMidYMid meet" />
      ))}
      {withKeys(overlays, () => 'overlay').map(({ key, item }, at) => (
        <ShareVectorView key={key} clipId={`conversation-share-overlay-${at}`} item={item} />
      ))}
      <G transform={`translate(${left} ${footerY}) scale(${scale})`}>
        <BrandLettering />
      </G>
    </G>
  )
}

const styles = StyleSheet.create({
  hidden: { ...StyleSheet.absoluteFill, overflow: 'hidden', opacity: 0 },
  probe: { position: 'absolute', width: 1, height: 1 },
})
