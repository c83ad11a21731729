/*
 * Draws the attached pictures of an input that has not arrived yet, each in a cell that opens it
 * on touch. A cell gets its address from a hook that tries the copy kept on the phone, then the
 * input's own uri, and only then asks the resolver for a picture at the computer. Load errors flow
 * back into that hook, which moves on to the next usable address or reports the picture as lost.
 * Upload and failure signs lie over the picture as a separate layer, so they don't depend on
 * whether it can be drawn.
 */
import { RotateCcw } from 'lucide-react-native'
import { useEffect, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { isDesktopLocalMediaUrl } from '@/files/transfers/media-urls'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Spinner } from '@/ui/notices/spinner'
import { DeviceImage } from '@/ui/pictures/device-image'
import { pendingSendGalleryImage } from '../../conversation/messages/gallery-images'
import type { MessageContentLayout } from '../../message-content-layout'
import {
  getSentAttachmentThumbUri,
  useSentAttachmentThumbsVersion,
} from '../../outbox/attachments/sent-attachment-thumbs'
import type { PendingSendThumb } from '../../outbox/pending/pending-send-item'
import { MessageImageLost, MessageImagePlaceholder } from '../media/message-loading-image'
import { useAttachmentSize } from '../media/picture-size'
import type { MessageRowActions } from '../row-actions'

/**
 * Both callbacks may be missing: without onOpenImage the picture can't be pressed, and without
 * onRetry the retry sign is still shown but disabled.
 */
interface ThumbHandlers {
  layout: MessageContentLayout
  resolveRemoteMedia?: MessageRowActions['onResolveRemoteMedia']
  onOpenImage?: MessageRowActions['onOpenPayload']
  onRetry?: () => void
}

/** The pictures of an input on its way. */
export function AttachmentThumbStrip({ thumbs, ...handlers }: ThumbHandlers & { thumbs: readonly PendingSendThumb[] }) {
  // A picture that has just been kept is shown from the phone.
  useSentAttachmentThumbsVersion()
  // This stands after the hook, so that the hook order stays the same when the list becomes empty
  // or fills.
  if (thumbs.length === 0) return null
  return (
    <View
      style={{ flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'flex-end', gap: handlers.layout.attachmentGap }}
      testID="pendingSend.thumbStrip"
    >
      {thumbs.map((thumb, slot) => (
        <ThumbCell key={thumb.key} thumb={thumb} slot={slot} {...handlers} />
      ))}
    </View>
  )
}

function ThumbCell({ thumb, slot, ...handlers }: ThumbHandlers & { thumb: PendingSendThumb; slot: number }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { shown, isComing, isLost, noteFailed } = useThumbAddress(thumb, handlers.resolveRemoteMedia)
  const entry = pendingSendGalleryImage(thumb, shown, slot)
  const { layout, onOpenImage, onRetry } = handlers
  // A covered cell already shows a spinner or the retry sign, so the placeholder and the
  // lost-picture sign are left out beneath it.
  const isCovered = thumb.uploading || thumb.failed
  // The message that it becomes has the picture under its new address, and must not jump.
  const [room, noteLoaded] = useAttachmentSize(layout, thumb.uri, thumb.previewRef ?? thumb.ossRef)
  return (
    <View style={room}>
      <Touchable
        accessibilityLabel={entry?.title ?? t('message.renderer.imageFallbackTitle')}
        disabled={!entry || !onOpenImage}
        onPress={(event) => {
          // Keeps the touch from also reaching a pressable element around the strip.
          event?.stopPropagation()
          if (entry) onOpenImage?.(entry.payload)
        }}
        style={styles.frame}
        testID={`pendingSend.image.${thumb.key}`}
      >
        {shown ? (
          <DeviceImage
            contentFit="contain"
            onError={() => noteFailed(shown)}
            onLoad={noteLoaded}
            style={styles.image}
            uri={shown}
          />
        ) : isCovered ? null : isComing ? (
          <MessageImagePlaceholder style={styles.image} />
        ) : isLost ? (
          <MessageImageLost />
        ) : null}
      </Touchable>
      {thumb.uploading ? (
        <View pointerEvents="none" style={styles.cover}>
          <Spinner />
        </View>
      ) : thumb.failed ? (
        <View pointerEvents="box-none" style={styles.cover}>
          <Touchable
            accessibilityLabel={t('message.queue.retryImage')}
            disabled={!onRetry}
            hitSlop={6}
            onPress={(event) => {
              event?.stopPropagation()
              onRetry?.()
            }}
            testID={`pendingSend.imageRetry.${thumb.key}`}
          >
            <RotateCcw size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.errorText} />
          </Touchable>
        </View>
      ) : null}
    </View>
  )
}

/** The first address that was shown stays for as long as it can be drawn: a better one would only blink. */
function useThumbAddress(thumb: PendingSendThumb, resolve: ThumbHandlers['resolveRemoteMedia']) {
  const { uri, ossRef, previewRef, key } = thumb
  // Ties the fetched and the first shown address to one picture. If the thumb in this cell turns
  // into another picture, the stored records no longer match and are passed over without being
  // cleared.
  const identity = uri ?? ossRef ?? key
  // Addresses that could not be drawn. The list only grows while the cell is mounted, so none of
  // them is tried twice.
  const [failed, setFailed] = useState<readonly string[]>([])
  const [resolved, setResolved] = useState<{ identity: string; url: string } | null>(null)
  const [first, setFirst] = useState<{ identity: string; address: string } | null>(null)
  const isGood = (address: string | null | undefined): address is string => !!address && !failed.includes(address)
  const local = [getSentAttachmentThumbUri(previewRef ?? ossRef), uri].find(isGood)
  // The computer is asked only when neither local address is usable, which can also happen later,
  // once the last of them has failed.
  const remote = !local && isDesktopLocalMediaUrl(ossRef) ? ossRef : null

  useEffect(() => {
    if (!remote || !resolve) return
    const request = new AbortController()
    resolve({ kind: 'image', url: remote, previewable: false, thumbnail: true }, { signal: request.signal })
      .then(({ url }) => {
        if (!request.signal.aborted) setResolved({ identity, url })
      })
      .catch(() => {
        // A failed request is recorded as well: wasAsked becomes true, so the placeholder doesn't
        // stay for ever.
        if (!request.signal.aborted) setResolved({ identity, url: '' })
      })
    return () => request.abort()
  }, [identity, remote, resolve])

  const fetched = resolved?.identity === identity && isGood(resolved.url) ? resolved.url : undefined
  const kept = first?.identity === identity && isGood(first.address) ? first.address : undefined
  const shown = kept ?? local ?? fetched ?? null
  // Setting state while rendering makes React render again at once; the comparison with kept ends
  // that after one extra pass. Say A is shown and a kept copy B appears: first still holds A, so A
  // stays. When A fails to draw, it joins failed, kept becomes undefined, and B is shown and
  // remembered in its place.
  if (shown && shown !== kept) setFirst({ identity, address: shown })
  const wasAsked = resolved?.identity === identity
  return {
    shown,
    isComing: Boolean(remote && resolve && !wasAsked),
    isLost: wasAsked || failed.length > 0,
    // Builds on the latest list, so two errors reported before the next render are both kept.
    noteFailed: (address: string) => setFailed((known) => [...known, address]),
  }
}

const createStyles = (colors: Palette) =>
  ({
    frame: {
      flex: 1,
      alignItems: 'center',
      justifyContent: 'center',
      overflow: 'hidden',
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceListRow,
    },
    image: { width: '100%', height: '100%' },
    cover: { position: 'absolute', inset: 0, alignItems: 'center', justifyContent: 'center' },
  }) as const
