/*
 * Shows the blocks that a plugin returned for one tool call, followed by the card's actions if one
 * of the blocks describes them. The blocks come from usePluginResultCard; the one with the actions
 * is parsed into `card`, and the others are drawn as media, file or text. The card also drives
 * taskAutoArchive, which is shared beyond this component: one effect arms it for this call,
 * another marks the session as seen while the row is in view. Retry and the actions' reread are
 * the same function.
 */
import { useContext, useEffect, useMemo } from 'react'
import { StyleSheet, View } from 'react-native'
import { isModelBlobUrl } from 'tamber-shared/tool-calls/tool-result-files'
import { managedToolMediaKind } from 'tamber-shared/tool-calls/tool-result-payload'
import { useTranslation } from '@/i18n/use-translation'
import { parsePluginCardData } from '@/plugins/cards/card-data'
import { PluginCardActions } from '@/plugins/cards/plugin-card-actions'
import { CARD_ACTIONS } from '@/plugins/results/followed-card'
import { pluginCardPlainText } from '@/plugins/results/plugin-card-text'
import { usePluginResultCard } from '@/plugins/results/use-plugin-result-card'
import type { RemoteBlock } from '@/resources/remote-resource-blocks'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import type { MessageContentLayout } from '../../message-content-layout'
import { buildFilePayload, buildMediaPayload } from '../../presentation/messages/message-payload'
import { PrStatusRow } from '../../pull-requests/pr-status-row'
import { taskAutoArchive } from '../../session-actions/task-auto-archive'
import { FileChip } from '../bubble/attachment-strip'
import { MessageListItemViewableContext, MessageListRevealContext } from '../list/use-message-visibility'
import { MessageContentOpenButton } from '../payload/content-open-button'
import type { MessageRowActions } from '../row-actions'
import { MediaPreview } from './media-preview'
import { useCardFiles } from './use-card-files'

interface PluginResultCardProps {
  callId: string
  sessionId: string
  /** Shown beside the card already. */
  excludedUrls: readonly string[]
  layout: MessageContentLayout
  actions: MessageRowActions
}

/** What a plugin has to show for a tool call. */
export function PluginResultCard({ callId, sessionId, excludedUrls, layout, actions }: PluginResultCardProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Spread into the actions below, so a prop named there after it wins over one of the same name
  // in here.
  const files = useCardFiles(actions.remoteDeviceId)
  const reveal = useContext(MessageListRevealContext)
  const { blocks, error, hidden, retry } = usePluginResultCard(actions.remoteDeviceId, sessionId, callId)
  // The first block of that kind counts. The memo keeps the card the same object until the blocks
  // change, and the effect below depends on that object.
  const card = useMemo(
    () => parsePluginCardData(blocks?.find(({ primitive }) => primitive === CARD_ACTIONS)?.data),
    [blocks],
  )
  // It stays so when the user leaves: that is when it matters.
  useEffect(() => {
    // Also runs with false, so a card that no longer archives its task takes back what an earlier
    // one armed. While no card is known, nothing is changed.
    if (card) taskAutoArchive.setArmed(sessionId, callId, card.archivesTask)
  }, [card, sessionId, callId])
  // Has to stay above the return for hidden cards: a hook must run at each render. A missing card
  // counts as one that does not archive.
  useSeenCard(sessionId, card?.archivesTask === true)
  if (hidden) return null
  // The actions block is left out only if it could be parsed; otherwise it stays and is drawn like
  // any other, by its fallback text. A block without a url can't be excluded.
  const shown = blocks?.filter(
    ({ primitive, data }) =>
      !(card && primitive === CARD_ACTIONS) && (typeof data?.url !== 'string' || !excludedUrls.includes(data.url)),
  )
  // The parts don't shut each other out: after an error, blocks that are already there stay above
  // the retry button. The loading text shows only while there are neither blocks nor an error.
  return (
    <View style={styles.card} testID="message.pluginResultCard">
      {shown?.map((block) => (
        <CardBlock key={block.id} block={block} layout={layout} onOpen={actions.onOpenPayload} />
      ))}
      {card ? (
        <PluginCardActions
          {...files}
          key={JSON.stringify([sessionId, callId, card.pluginId])}
          PrStatus={PrStatusRow}
          card={card}
          callId={callId}
          deviceId={actions.remoteDeviceId}
          onCaret={reveal ?? undefined}
          onOpenSessionLink={actions.onOpenSessionLink}
          reread={retry}
          sessionId={sessionId}
        />
      ) : null}
      {error ? (
        <MessageContentOpenButton accessibilityLabel={t('message.renderer.retryToolInput')} onPress={retry}>
          <Text style={styles.retry}>{t('message.renderer.retryToolInput')}</Text>
        </MessageContentOpenButton>
      ) : blocks ? null : (
        <Text style={styles.text}>{t('message.renderer.loading')}</Text>
      )}
    </View>
  )
}

/** A task goes into the archive only once its user has looked at the card that asks for it. */
function useSeenCard(sessionId: string, archivesTask: boolean): void {
  // Only an explicit false means out of view; where no list provides a value, the card counts as
  // seen.
  const isSeen = useContext(MessageListItemViewableContext) !== false && archivesTask
  useEffect(() => {
    if (!isSeen) return undefined
    // Marked once at the start and again after each change to this session, since a change made
    // while the card is in view has been seen too. Changes to other sessions are ignored.
    taskAutoArchive.markSeen(sessionId)
    // What onChange returns serves as the cleanup, so listening ends when the row leaves the view.
    return taskAutoArchive.onChange((changed) => {
      if (changed === sessionId) taskAutoArchive.markSeen(sessionId)
    })
  }, [isSeen, sessionId])
}

interface CardBlockProps {
  block: RemoteBlock
  layout: MessageContentLayout
  onOpen: MessageRowActions['onOpenPayload']
}

/**
 * Tries the forms in order: media if the url is of such a kind, then a file chip, then plain text.
 * The order matters because a file block whose url is a picture is to appear as the picture.
 */
function CardBlock({ block, layout, onOpen }: CardBlockProps) {
  const styles = useThemedStyles(createStyles)
  const url = typeof block.data?.url === 'string' ? block.data.url : ''
  // `x/y/plot.png` gives `plot.png`. A url ending in a slash has an empty last part, and the whole
  // url is used instead.
  const name = url.split('/').at(-1) || url
  const kind = managedToolMediaKind(url)
  if (kind) {
    // The same object is drawn and, when pressed, handed on as the payload, so both speak of the
    // same url and kind.
    const media = { kind, url, previewable: false }
    return (
      <MediaPreview
        label={name}
        layout={layout}
        media={media}
        onOpen={onOpen && (() => onOpen(buildMediaPayload(media, name)))}
        variant={kind === 'image' ? 'attachment' : 'card'}
      />
    )
  }
  // Both must hold. A file block with some other url falls through to its text.
  if (block.primitive === 'file' && isModelBlobUrl(url)) {
    return (
      <FileChip layout={layout} name={name} path={url} onOpen={onOpen && (() => onOpen(buildFilePayload(name, url)))} />
    )
  }
  const text = pluginCardPlainText(block.fallbackMarkdown).trim()
  // A block with neither a usable url nor text takes no place, not even a gap in the card.
  if (!text) return null
  return (
    <Text selectable style={styles.text}>
      {text}
    </Text>
  )
}

const createStyles = (colors: Palette) =>
  ({
    card: {
      alignSelf: 'stretch',
      gap: spacing.sm,
      padding: spacing.md,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radius.container,
    },
    text: { ...textStyles.bodySmall, color: colors.textPrimary },
    retry: { ...textStyles.bodySmall, color: colors.cta },
  }) as const
