/*
 * Draws the rows of a bot's session as segments of work and of text. The same rows take two paths:
 * one projection cuts them into segments, the other makes a lookup of normalized rows. The paths
 * meet in Work, which draws a tool only if the lookup holds its row. All segments share one
 * payload viewer and one set of row actions, so whatever is opened from any of them goes through
 * the same host at the end of the view.
 */
import { useCallback, useMemo } from 'react'
import { useWindowDimensions, View } from 'react-native'
import { jsonText } from 'tamber-shared/conversation/message-text'
import type { MessageRow } from 'tamber-shared/records'
import { projectWorkActivities, type ToolActivity } from 'tamber-shared/tool-calls/work-activities'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { useTranslation } from '@/i18n/use-translation'
import { useSteadyCallback } from '@/lib/use-steady-callback'
import { collectMobileMessageGalleryImages } from '@/sessions/conversation/messages/gallery-images'
import { normalizeRemoteMessages } from '@/sessions/conversation/messages/normalize-messages'
import type { NormalizedMessage } from '@/sessions/conversation/messages/normalized-message'
import { WorkToolActivityRow } from '@/sessions/conversation-view/cards/work-tool-activity-row'
import { usePayloadViewer } from '@/sessions/conversation-view/payload/use-payload-viewer'
import { TeammateWorkSegment } from '@/sessions/conversation-view/process/teammate-process'
import type { MessageRowActions } from '@/sessions/conversation-view/row-actions'
import { buildMessageContentLayout } from '@/sessions/message-content-layout'
import { buildTextPayload } from '@/sessions/presentation/messages/message-payload'
import { fetchMobileToolInputDetail } from '@/sessions/presentation/tools/tool-input-projection'
import { summarizeTeammateWork, teammateWorkSummaryText } from '@/sessions/presentation/work/teammate-work'
import { spacing } from '@/theme/tokens'
import { type BotGroupProcessItem, isBotGroupProcessMessageVisible, projectBotGroupProcess } from '../cards/process'
import { BotGroupMarkdownText } from '../conversation/bot-group-text'
import { useComputerMedia } from '../teammates/use-computer-media'

interface EntriesProps {
  /** Rows of the bot's own session. */
  messages: readonly MessageRow[]
  /** Names the view: what was folded out stays so. */
  id: string
  deviceId: string
  sessionId: string
  running?: boolean
}

const keyOf = ({ clientId, id }: MessageRow) => clientId ?? id ?? ''

/** What a bot did and said on the way to its answer. */
export function BotGroupProcessEntries({ messages, id, deviceId, sessionId, running = false }: EntriesProps) {
  const { width } = useWindowDimensions()
  const transport = useMobileTamberTransport(deviceId)
  const resolve = useComputerMedia(deviceId)
  // running is an input of the projection, so the segments are worked out anew when the bot stops,
  // even if no row has changed.
  const { segments } = useMemo(() => projectBotGroupProcess(messages, running), [messages, running])
  const normalized = useMemo(() => normalizedByClientId(messages, sessionId), [messages, sessionId])
  // The tools of all segments go in as one group, so the gallery reaches across the whole process
  // and not just the segment in which an image was opened.
  const galleryOf = useSteadyCallback(() => {
    const tools = [...normalized.values()].filter(({ kind }) => kind === 'tool')
    return collectMobileMessageGalleryImages([{ type: 'tool_group', key: id, tools }], { sessionId })
  })
  const viewer = usePayloadViewer({ galleryOf, onResolveRemoteMedia: resolve })
  const { open } = viewer
  // A tool input that came only as a projection is fetched in full from the bot's session, on the
  // computer that deviceId names.
  const onLoadToolInput = useCallback<NonNullable<MessageRowActions['onLoadToolInput']>>(
    (projection) =>
      fetchMobileToolInputDetail(projection, (messageId, range) =>
        transport.aroundMessages(sessionId, messageId, range),
      ),
    [transport, sessionId],
  )
  const actions = useMemo<MessageRowActions>(
    () => ({
      ...{ screenWidth: width, remoteDeviceId: deviceId, isSessionStreaming: running },
      ...{ onOpenPayload: open, onLoadToolInput, onResolveRemoteMedia: resolve },
    }),
    [width, deviceId, running, open, onLoadToolInput, resolve],
  )
  return (
    <View style={{ gap: spacing.sm }}>
      {segments.map((segment, at) => {
        // Only the last segment can be live: of three segments in a running process, the first two
        // are drawn as done.
        const isLast = at === segments.length - 1
        return segment.kind === 'work' ? (
          <Work
            key={segment.key}
            id={`${id}:${segment.key}`}
            items={segment.items}
            {...{ normalized, actions, isLast }}
            isLive={running && isLast}
          />
        ) : (
          <BotGroupMarkdownText
            key={segment.key}
            authorKind="bot"
            content={segment.item.kind === 'text' ? segment.item.text : ''}
            readOnly
          />
        )
      })}
      {viewer.host}
    </View>
  )
}

/**
 * Uses the same visibility check as the live notes. A row that fails it has no entry here, and so
 * its tool isn't drawn.
 */
function normalizedByClientId(messages: readonly MessageRow[], sessionId: string): Map<string, NormalizedMessage> {
  // Fills in what a row may lack: its clientId stands in for a missing id, and the start of the
  // epoch for a missing time. Such a filler says nothing about order, so the order has to come
  // from the list itself, which preserveSourceOrder asks for.
  const rows = messages.filter(isBotGroupProcessMessageVisible).map((message) => ({
    ...message,
    ...{
      id: message.id ?? message.clientId ?? '',
      sessionId,
      createdAt: message.createdAt ?? new Date(0).toISOString(),
    },
  }))
  const normalized = normalizeRemoteMessages(rows, { preserveSourceOrder: true, includeInteractionTools: true })
  // The key is the clientId where there is one, because Work looks rows up by the clientId of an
  // activity. If two rows share a key, the later one stays.
  return new Map(normalized.map((message) => [keyOf(message.source), message]))
}

interface WorkProps {
  id: string
  items: readonly BotGroupProcessItem[]
  normalized: ReadonlyMap<string, NormalizedMessage>
  actions: MessageRowActions
  isLive: boolean
  /**
   * Kept apart from isLive, since a finished process still has a last segment but no live one.
   */
  isLast: boolean
}

function Work({ id, items, normalized, actions, isLive, isLast }: WorkProps) {
  const { t } = useTranslation()
  const { screenWidth, onOpenPayload } = actions
  const contentLayout = useMemo(() => buildMessageContentLayout({ screenWidth }), [screenWidth])
  const activities = useMemo(() => {
    // A text item keeps its key and its place but is passed on as 'other', without its words.
    const children = items.map((item) => (item.kind === 'text' ? { kind: 'other' as const, key: item.key } : item))
    return projectWorkActivities(children, isLive, true).activities
  }, [items, isLive])
  const work = summarizeTeammateWork(activities)
  // Either source is enough: what the summary of the activities reports, or a thinking item in the
  // segment itself.
  const summary = { ...work, thinking: work.thinking || items.some(({ kind }) => kind === 'thinking') }
  // Also used for the running state below: a live segment without tools counts as running whatever
  // the summary says, for instance while the bot is only thinking.
  const hasTools = summary.toolCount > 0
  // Gives back a function that opens the input, or nothing when there is nothing to open here. A
  // row with a projection gets none, as its input is left to onLoadToolInput. Only undefined
  // counts as no input, so an empty string can still be opened; what isn't a string is shown as
  // JSON.
  const inputOpener = ({ message }: ToolActivity, row: NormalizedMessage) => {
    if (row.toolInputProjection || message.toolInput === undefined || !onOpenPayload) return
    const { toolName, toolInput } = message
    const title = t('message.renderer.toolInputTitle', { label: toolName || row.label })
    return () =>
      onOpenPayload(buildTextPayload(title, typeof toolInput === 'string' ? toolInput : jsonText(toolInput, 2)))
  }
  return (
    <TeammateWorkSegment
      id={id}
      title={teammateWorkSummaryText(summary, isLive, t)}
      running={isLive && (summary.running || !hasTools)}
      hasTools={hasTools}
      last={isLast}
    >
      {activities.flatMap((activity) => {
        const row = activity.kind === 'tool' ? normalized.get(activity.message.clientId) : undefined
        // An activity that is no tool, or whose row isn't in the lookup, still counts towards the
        // summary above but gets no row of its own.
        if (activity.kind !== 'tool' || !row) return []
        return (
          <WorkToolActivityRow
            key={activity.key}
            actions={actions}
            activity={{ ...activity, message: { ...activity.message, normalized: row } }}
            contentLayout={contentLayout}
            onOpenInput={inputOpener(activity, row)}
          />
        )
      })}
    </TeammateWorkSegment>
  )
}
