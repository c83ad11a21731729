/*
 * Draws the attachments of a group's message and opens the one that is touched. If the caller
 * passes a resolver for server media, picture addresses are fetched while the message is visible
 * and broken ones are reported back; otherwise the files are reached through the computer named by
 * `deviceId`. Both variants hand a list and an open callback to one shared component, which groups
 * the list into runs and leads a touched payload back to its attachment. Pictures that have an
 * address open in the payload viewer, other attachments through `showFile`.
 */
import { type ReactNode, useMemo } from 'react'
import { useWindowDimensions, View } from 'react-native'
import type { BotGroupAttachment } from 'tamber-shared/bot-groups/chat-data'
import { isLoopbackUrl } from 'tamber-shared/secure-url'
import { createResolvedSource } from '@/files/transfers/resolved-source'
import { showFile } from '@/files/transfers/shown-file'
import { useRemoteFiles } from '@/files/transfers/use-remote-files'
import { useTranslation } from '@/i18n/use-translation'
import { CodedError } from '@/lib/coded-error'
import { parseUrl } from '@/lib/parse-url'
import { showAlert } from '@/platform/device/alerts'
import { AttachmentStrip } from '@/sessions/conversation-view/bubble/attachment-strip'
import { useMessageListItemVisible } from '@/sessions/conversation-view/list/use-message-visibility'
import { RemoteMediaContext } from '@/sessions/conversation-view/media/use-shown-picture'
import { usePayloadViewer } from '@/sessions/conversation-view/payload/use-payload-viewer'
import { buildMessageContentLayout } from '@/sessions/message-content-layout'
import type { MessagePayload } from '@/sessions/presentation/messages/message-payload'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { iconSize, spacing, textStyles } from '@/theme/tokens'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { useComputerMedia } from '../teammates/use-computer-media'
import { botGroupAttachmentForDisplay, botGroupAttachmentRuns } from './attachment-runs'
import { type ResolveServerMedia, useServerMedia } from './server-media'

interface AttachmentsProps {
  messageId: string
  attachments: readonly BotGroupAttachment[]
  align: 'left' | 'right'
  /** The computer that holds them, for a group that lives there. */
  deviceId: string
  /** For a group of the chat service. */
  resolveServerMedia?: ResolveServerMedia
}

/** The files and pictures of a group's message, wherever they lie. */
export function BotGroupMessageAttachments(props: AttachmentsProps) {
  // The choice falls between two components because each calls its own hooks. A message without
  // attachments mounts neither, so nothing is resolved for it.
  if (props.attachments.length === 0) return null
  return props.resolveServerMedia ? (
    <ServerAttachments {...props} resolve={props.resolveServerMedia} />
  ) : (
    <ComputerAttachments {...props} />
  )
}

/**
 * One shared object, so the viewer is given the same reference on every render.
 */
const NO_FILES = {}

/**
 * The strip is drawn from `shown`, which carries the fetched picture addresses, and not from the
 * attachments in the props. `noteBroken` closes the loop: a picture that fails to draw has its
 * address fetched once more.
 */
function ServerAttachments({ resolve, ...props }: AttachmentsProps & { resolve: ResolveServerMedia }) {
  const isVisible = useMessageListItemVisible(props.messageId)
  const { shown, noteBroken } = useServerMedia(props.attachments, isVisible, resolve)
  const viewer = usePayloadViewer(NO_FILES)
  // A picture without an address yet takes the same way as a file: it is resolved by its id when
  // opened.
  const open = ({ id, name, category, url }: BotGroupAttachment, payload: MessagePayload) => {
    if (category === 'image' && url) return viewer.open(payload)
    // `useServerMedia` blanks the address of everything but pictures, so it is asked for here. The
    // check runs on the address just received, and a refusal rejects the source's promise before
    // any URL is handed on.
    const source = createResolvedSource(name, async (signal) => {
      const found = await resolve(id, signal)
      return { url: previewAddress(found.url), mimeType: found.mimeType }
    })
    // The type comes from the message's own list, and an empty one is passed on as undefined.
    showFile(source, props.attachments.find((attachment) => attachment.id === id)?.mimeType || undefined)
  }
  return (
    <>
      <AttachmentRuns {...props} attachments={shown} onOpen={open} onImageError={noteBroken} />
      {viewer.host}
    </>
  )
}

/** Nothing is fetched from an address that anybody on the way could read or that carries a login. */
function previewAddress(address: string | null): string {
  const url = parseUrl(address ?? '')
  const isSafe = url && !url.username && !url.password && (url.protocol === 'https:' || isLoopbackUrl(url.href))
  if (!isSafe) throw new CodedError('ATTACHMENT_PREVIEW_URL_INVALID')
  return url.href
}

/**
 * The same resolver goes to the viewer and, through the context, to the pictures in the strip, so
 * both ask the same computer.
 */
function ComputerAttachments(props: AttachmentsProps) {
  const { t } = useTranslation()
  const { deviceId } = props
  const resolve = useComputerMedia(deviceId)
  const files = useRemoteFiles({ deviceId, sessionId: '', workdir: '' })
  const viewer = usePayloadViewer({ onResolveRemoteMedia: resolve })
  const open = ({ name, category, url, path, mimeType }: BotGroupAttachment, payload: MessagePayload) => {
    if (category === 'image' && url) return viewer.open(payload)
    // The address goes before the path. With neither there is nothing to open, so an alert titled
    // with the file's name is shown instead.
    const place = url ?? path
    if (place) showFile(files.anywhere(place, name), mimeType || undefined)
    else showAlert({ title: name, message: t('groupChat.files.onComputer') })
  }
  return (
    <RemoteMediaContext value={resolve}>
      <AttachmentRuns {...props} onOpen={open} />
      {viewer.host}
    </RemoteMediaContext>
  )
}

interface RunsProps extends Pick<AttachmentsProps, 'messageId' | 'attachments' | 'align'> {
  /**
   * Both are handed over because the viewer needs the payload, while the file routes need the
   * attachment's id, name or place.
   */
  onOpen(attachment: BotGroupAttachment, payload: MessagePayload): void
  onImageError?: (url: string) => void
}

function AttachmentRuns({ messageId, attachments, align, onOpen, onImageError }: RunsProps) {
  const { width } = useWindowDimensions()
  const layout = useMemo(() => buildMessageContentLayout({ screenWidth: width }), [width])
  const runs = useMemo(() => botGroupAttachmentRuns(attachments), [attachments])
  return (
    <View style={{ gap: spacing.sm, alignItems: align === 'right' ? 'flex-end' : 'flex-start' }}>
      {runs.map((run, at) => {
        if (run.kind === 'pending') return <PendingAttachment key={run.attachment.id} attachment={run.attachment} />
        const open = (payload: MessagePayload) => {
          // Pictures are displayed without their id, so they are found by address; two with the
          // same address both lead to the first. A file carries its id as its path: one with id
          // "a7" comes back with the source path "a7".
          const isIt = ({ id, url }: BotGroupAttachment) =>
            payload.kind === 'media' ? url === payload.media.url : payload.kind === 'file' && payload.sourcePath === id
          const opened = run.attachments.find(isIt)
          if (opened) onOpen(opened, payload)
        }
        // Each strip needs its own message key. `at` counts pending runs too: for ready, pending,
        // ready in message "m1" the strips get "m1" and "m1:2".
        return (
          <AttachmentStrip
            key={run.attachments[0]?.id}
            attachments={run.attachments.map(botGroupAttachmentForDisplay)}
            messageKey={at === 0 ? messageId : `${messageId}:${at}`}
            {...{ align, layout, onImageError }}
            onOpen={open}
          />
        )
      })}
    </View>
  )
}

/**
 * Any state other than "loading" reads as unavailable and has no spinner. The row is one
 * accessible element, so name and state are announced together.
 */
function PendingAttachment({ attachment }: { attachment: BotGroupAttachment }): ReactNode {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const text = t(`groupChat.files.${attachment.state === 'loading' ? 'loading' : 'unavailable'}`)
  return (
    <View accessible accessibilityLabel={`${attachment.name}, ${text}`} style={styles.pending}>
      {attachment.state === 'loading' ? <Spinner size={iconSize.sm} /> : null}
      <Text numberOfLines={1} style={styles.name}>
        {attachment.name}
      </Text>
      <Text numberOfLines={1} style={styles.note}>
        {text}
      </Text>
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    pending: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: 32, maxWidth: '100%' },
    name: { ...textStyles.footnote, flexShrink: 1, color: colors.textPrimary },
    note: { ...textStyles.caption, color: colors.textSecondary },
  }) as const
