/*
 * Draws one tool call as a compact line with a status icon and label, which unfolds to show its
 * text, input, diff and result. Media found in the result stays visible below the line even when
 * it is folded. The row's wording arrives ready in `row`, while `tool` supplies the raw content;
 * long content is not shown in full here but handed to `onOpenPayload`, where the caller provides
 * it.
 */
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { withKeys } from '@/lib/with-keys'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { iconSize, monoFont, spacing, textStyles } from '@/theme/tokens'
import { Chevron } from '@/ui/buttons/chevron'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import type { NormalizedMessage } from '../../conversation/messages/normalized-message'
import type { MessageContentLayout } from '../../message-content-layout'
import { readToolProcessMedia } from '../../presentation/media/process-media'
import { buildMediaPayload, buildTextPayload } from '../../presentation/messages/message-payload'
import { describeToolRow, type ToolRowPresentation } from '../../presentation/tools/tool-row'
import { TOOL_ROW_DETAIL_MAX_LENGTH } from '../../presentation/tools/tool-row-text'
import { MediaPreview } from '../media/media-preview'
import { MessageContentOpenButton } from '../payload/content-open-button'
import { DiffPreview } from '../payload/diff-preview'
import { ToolResultPreview } from '../payload/tool-result-preview'
import type { MessageRowActions } from '../row-actions'
import { ProjectedToolInputButton } from './projected-tool-input-button'
import { ToolRowStatusIcon } from './tool-row-status-icon'
import { useFoldableExpandedState } from './use-foldable-expanded'

interface ToolActionRowProps {
  actions: MessageRowActions
  contentLayout: MessageContentLayout
  onOpenInput?: () => void
  row: ToolRowPresentation
  rowKey?: string
  tool: NormalizedMessage
}

/**
 * Makes a short label from an address: "a/b/shot.png?x=1" gives "shot.png", and "a/b/" gives "b"
 * because empty segments are dropped. When nothing is left before the query, as in "?x", the whole
 * address is the label.
 */
const lastSegment = (url: string) => url.split(/[?#]/)[0]?.split('/').filter(Boolean).at(-1) ?? url

/** One thing that the agent did; what it gave in and got out is a touch away. */
export function ToolActionRow({ actions, contentLayout, onOpenInput, row, rowKey, tool }: ToolActionRowProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // The fold state goes by key, with a prefix that keeps it apart from cards folded under a bare
  // item key. `rowKey` lets the caller choose another identity than the tool's own.
  const [expanded, toggle] = useFoldableExpandedState(`toolrow-${rowKey ?? tool.key}`)
  // Without any of these the header is disabled and shows no chevron, so a row never offers to
  // open onto nothing.
  const canOpen = Boolean(row.detail || tool.body || tool.diff || tool.secondaryBody || onOpenInput)
  const descriptor = describeToolRow(tool)
  const command = descriptor.kind === 'command' ? descriptor.command : ''
  const openCommand = () =>
    actions.onOpenPayload?.(buildTextPayload(t('message.renderer.toolInputTitle', { label: row.label }), command))
  // A handler from the caller comes first. Otherwise the button is offered only for a command
  // whose trimmed length exceeds the limit for row details; it then opens the whole command,
  // untrimmed. Commands within the limit, and other kinds of tool, get no button from here.
  const openInput = onOpenInput ?? (command.trim().length > TOOL_ROW_DETAIL_MAX_LENGTH ? openCommand : undefined)
  // The stored choice counts only while there is something to open. A row marked as expanded thus
  // opens by itself once its content arrives.
  const isOpen = expanded && canOpen
  // Only a null or undefined detail gives way to the body.
  const plainText = row.detail ?? tool.body
  // The header is at least 28 high, and the hit slop adds 10 above and 10 below, which makes 48 to
  // touch without spreading the rows. Inside the details a projected input takes the place of the
  // input button, so the two are never shown together.
  return (
    <View style={styles.row} testID="message.toolRow">
      <Touchable
        accessibilityLabel={t(`message.renderer.${isOpen ? 'collapse' : 'expand'}Row`, { label: row.label })}
        accessibilityState={{ expanded: isOpen }}
        disabled={!canOpen}
        disabledStyle={null}
        hitSlop={{ top: 10, bottom: 10 }}
        onPress={toggle}
        testID="message.toolRowToggle"
        style={styles.header}
      >
        <ToolRowStatusIcon hasError={row.hasError} status={row.status} />
        <Text numberOfLines={1} style={styles.label}>
          {row.label}
        </Text>
        {canOpen ? <Chevron direction={isOpen ? 'down' : 'right'} size={iconSize.glyph} /> : null}
      </Touchable>
      {withKeys(readToolProcessMedia(tool.secondaryBody ?? ''), ({ url }) => url).map(({ key, item: entry }) => {
        // The copy with `previewable` off goes both to the preview and to the opened payload, so
        // the two agree and the entry that was read stays unchanged. `onOpen` is passed only when
        // the caller can open payloads.
        const media = { ...entry, previewable: false }
        const label = lastSegment(entry.url)
        return (
          <MediaPreview
            key={key}
            label={label}
            layout={contentLayout}
            media={media}
            onOpen={actions.onOpenPayload && (() => actions.onOpenPayload?.(buildMediaPayload(media, label)))}
            variant={entry.kind === 'image' ? 'attachment' : 'card'}
          />
        )
      })}
      {isOpen ? (
        <View style={styles.details}>
          {plainText ? (
            <Text selectable style={[styles.detail, descriptor.kind === 'command' && styles.command]}>
              {plainText}
            </Text>
          ) : null}
          {tool.toolInputProjection ? (
            <ProjectedToolInputButton
              key={tool.toolInputProjection.toolUseMessageId}
              actions={actions}
              projection={tool.toolInputProjection}
            />
          ) : openInput ? (
            <MessageContentOpenButton
              accessibilityLabel={t('message.renderer.viewToolInput')}
              onPress={openInput}
              testID="message.toolInputPayloadButton"
            >
              <Text style={styles.link}>{t('message.renderer.viewToolInput')}</Text>
            </MessageContentOpenButton>
          ) : null}
          {tool.diff ? <DiffPreview diff={tool.diff} layout={contentLayout} onOpen={actions.onOpenPayload} /> : null}
          {tool.secondaryBody ? (
            <ToolResultPreview
              layout={contentLayout}
              tool={tool}
              onOpen={actions.onOpenPayload}
              onRetryImageDelivery={actions.onRetryImageDelivery}
            />
          ) : null}
        </View>
      ) : null}
    </View>
  )
}

/**
 * The details are indented by the status icon's width plus the header's gap, to stand under the
 * label. `minWidth: 0` lets a long label shrink and be cut instead of pushing the chevron out.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { gap: spacing.xs },
    header: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: 28 },
    label: { ...textStyles.footnote, flex: 1, minWidth: 0, color: colors.textSecondary },
    details: { gap: spacing.sm, paddingLeft: iconSize.md + spacing.sm, paddingBottom: spacing.sm },
    detail: { ...textStyles.footnote, color: colors.textSecondary },
    command: { fontFamily: monoFont },
    link: { ...textStyles.footnote, color: colors.cta },
  }) as const
