/*
 * Shows one message payload in a full-screen modal with a title, an optional copy button and a
 * close button. The outer component decides which payload is drawn, including while the window
 * fades out. The screen inside derives texts from the payload's summary and sizes from the window,
 * then picks a body: the lazily loaded diagram, the diff view or plain text.
 */
import { X } from 'lucide-react-native'
import { lazy, memo, Suspense, useEffect, useState } from 'react'
import { ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import { deviceInfo } from '@/platform/device/device-info'
import { Modal } from '@/platform/views/modal'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, monoFont, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { summarizeMessagePayload, summarizeMessagePayloadBody } from '../../presentation/media/payload-summary'
import type { MessagePayload } from '../../presentation/messages/message-payload'
import { pathDisplayName } from '../../rich-text/links/chat-path-links'
import { CopyButton } from '../bubble/message-control-button'
import { useCopyText } from '../bubble/message-copy'
import {
  buildPayloadBodyLayout,
  buildPayloadHeaderLayout,
  buildPayloadModalSafeArea,
  type PayloadBodyLayout,
} from '../view-layouts'
import { DiffPayloadBody } from './diff-payload-body'
import type { TextFileReader } from './use-remote-text-file-preview'

/** Brings a library of megabytes. */
const DiagramPayloadBody = lazy(async () => ({
  default: (await import('../markdown/diagram')).DiagramPayloadBody,
}))

interface MessagePayloadModalProps {
  /** Nothing is shown without one. */
  payload: MessagePayload | null
  /**
   * Closing is the owner's job: this is called by the close button and by the modal's own close
   * request, and the window goes only once `payload` becomes null.
   */
  onClose: () => void
  onReadTextFilePreview?: TextFileReader
}

/** A part of a message, whole. */
export const MessagePayloadModal = memo(function MessagePayloadModal(props: MessagePayloadModalProps) {
  // `viewer` holds everything but the payload, because the screen needs one that is not null and
  // gets it separately.
  const { payload, ...viewer } = props
  // The content stays while the window around it fades away.
  const [shown, setShown] = useState(payload)
  // Null is skipped on purpose: on closing, `visible` turns false while `shown` keeps the last
  // payload for the fade. On a change from A to B, `payload ?? shown` below already draws B in the
  // first render, before this effect has stored it. On the first opening the window is empty for
  // one render, until the effect has run.
  useEffect(() => {
    if (payload) setShown(payload)
  }, [payload])
  return (
    <Modal animationType="fade" onRequestClose={viewer.onClose} statusBarTranslucent visible={payload !== null}>
      {shown ? <PayloadScreen payload={payload ?? shown} {...viewer} /> : null}
    </Modal>
  )
})

function PayloadScreen(props: MessagePayloadModalProps & { payload: MessagePayload }) {
  const { payload, onClose } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const window = useWindowDimensions()
  const insets = useSafeAreaInsets()
  const summary = summarizeMessagePayload(payload)
  // An empty string means there is nothing to copy: it hides the button and is passed to the
  // header layout as `canCopy: false`.
  const copyable = summary?.copyableText ?? ''
  const isDiff = payload.kind === 'diff'
  // The title of a diff is treated as a path and shortened to its display name; other kinds take
  // the title of the summary, which may be missing.
  const title = isDiff ? pathDisplayName(payload.title) : summary?.title
  // Of a picture or diagram in sight there is nothing more to say, and changes begin with all that is to be known.
  const subtitle = isDiff || payload.kind === 'media' || payload.kind === 'mermaid' ? undefined : summary?.subtitle
  // Called even when there is nothing to copy, since hooks must run in the same order in each
  // render.
  const [copyState, copy] = useCopyText(copyable)
  // This viewer offers neither opening elsewhere nor paging, so both are fixed to false. The
  // header comes before the safe area because its `landscape` result is needed there.
  const header = buildPayloadHeaderLayout({
    screenWidth: window.width,
    screenHeight: window.height,
    canCopy: copyable !== '',
    canOpen: false,
    canPageGallery: false,
  })
  // Body sizes depend on the payload kind as well as the width. The header borrows `bodyPadding`
  // from here so that title and content share the same side margins.
  const layout = buildPayloadBodyLayout({ screenWidth: window.width, kind: payload.kind })
  const safeArea = buildPayloadModalSafeArea({
    safeAreaTop: insets.top,
    safeAreaBottom: insets.bottom,
    landscape: header.landscape,
    platform: deviceInfo.platform,
  })
  // The diagram stands outside the ScrollView, the other kinds scroll inside it. Suspense has no
  // fallback, so the area under the header stays blank while the diagram module loads; the header
  // and its close button lie outside that boundary and stay usable.
  return (
    <View style={[styles.screen, safeArea]} testID="message.payloadViewer">
      <View
        style={[
          styles.header,
          {
            minHeight: header.headerMinHeight,
            gap: header.headerGap,
            paddingHorizontal: layout.bodyPadding,
          },
        ]}
      >
        <View style={styles.titles}>
          <Text accessibilityRole="header" numberOfLines={header.titleNumberOfLines} style={styles.title}>
            {title}
          </Text>
          {header.showSubtitle && subtitle ? (
            <Text numberOfLines={1} style={styles.subtitle}>
              {subtitle}
            </Text>
          ) : null}
        </View>
        {copyable ? (
          <CopyButton
            buttonSize={header.closeButtonMinWidth}
            iconSize={iconSize.lg}
            idleLabel={t('message.renderer.copyPayload')}
            color={colors.textPrimary}
            onPress={copy}
            state={copyState}
            testID="message.payloadCopyButton"
          />
        ) : null}
        <Touchable
          accessibilityLabel={t('message.renderer.closePayload')}
          hitSlop={4}
          onPress={onClose}
          style={{ width: header.closeButtonMinWidth, height: header.closeButtonMinWidth, ...styles.close }}
          testID="message.payloadCloseButton"
        >
          <X size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
        </Touchable>
      </View>
      {payload.kind === 'mermaid' ? (
        <Suspense>
          <DiagramPayloadBody source={payload.body} title={payload.title} />
        </Suspense>
      ) : (
        <ScrollView style={{ flex: 1 }}>
          <PayloadBody {...props} layout={layout} />
        </ScrollView>
      )}
    </View>
  )
}

interface PayloadBodyProps extends Pick<MessagePayloadModalProps, 'onReadTextFilePreview'> {
  payload: MessagePayload
  layout: PayloadBodyLayout
}

/**
 * The diagram kind is handled by the caller and does not get here.
 */
function PayloadBody({ payload, layout, onReadTextFilePreview }: PayloadBodyProps) {
  const styles = useThemedStyles(createStyles)
  const body = summarizeMessagePayloadBody(payload)
  // Without a body summary nothing is drawn below the header, and this holds for diffs too, as the
  // check comes before theirs.
  if (!body) return null
  if (payload.kind === 'diff')
    return <DiffPayloadBody diff={payload.diff} layout={layout} onReadTextFilePreview={onReadTextFilePreview} />
  // Proportional type is used only for payloads of kind 'text' that are not marked as monospaced;
  // the rest is set as code. `||` rather than `??` matters for the text: an empty `bodyText` also
  // gives way to `emptyText`.
  return (
    <View style={{ gap: layout.diffContentGap, padding: layout.bodyPadding }}>
      {body.media ? <Text style={styles.note}>{body.media.placeholderText}</Text> : null}
      <Text selectable style={body.textMonospace || payload.kind !== 'text' ? styles.code : styles.text}>
        {body.bodyText || body.emptyText}
      </Text>
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    header: {
      flexDirection: 'row',
      alignItems: 'center',
      borderBottomWidth: StyleSheet.hairlineWidth,
      borderBottomColor: colors.chatHeaderDivider,
    },
    titles: { flex: 1, minWidth: 0 },
    title: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    subtitle: { ...textStyles.caption, color: colors.textSecondary },
    close: { alignItems: 'center', justifyContent: 'center' },
    text: { ...textStyles.bodyRelaxed, color: colors.textPrimary },
    code: { ...textStyles.footnote, fontFamily: monoFont, color: colors.textPrimary },
    note: { ...textStyles.bodySmall, color: colors.textSecondary },
  }) as const
