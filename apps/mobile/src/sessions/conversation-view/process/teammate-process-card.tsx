/*
 * Draws a work group as one foldable process whose body alternates between stretches of work and
 * things that were said. Nested groups are flattened into one list of leaves, which is then cut
 * into segments: content goes to the shared row view, and work becomes a one-line summary with its
 * tool rows beneath. Segments and actions keep their identity from draw to draw, because the memo
 * on the activities component only helps while its props hold the same references.
 */
import { memo, useMemo, useRef } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import type { MessageRenderItem } from '../../conversation/items/render-items'
import { projectMobileWorkActivities } from '../../conversation/work/mobile-work-activities'
import { buildMessageContentLayout } from '../../message-content-layout'
import {
  segmentTeammateWork,
  summarizeTeammateWork,
  teammateWorkSummaryText,
  type TeammateWorkSegment as WorkSegment,
} from '../../presentation/work/teammate-work'
import { sameElementRefs } from '../../store/record-equality'
import { WorkToolActivityRow } from '../cards/work-tool-activity-row'
import { type MessageRowActions, type RowProps, useRowView } from '../row-actions'
import { TeammateProcess, TeammateWorkSegment, useTeammateElapsedTitle } from './teammate-process'
import { flattenWork, useVisibleDetails } from './work-details'

/** Everything that an agent did between two answers. */
export function TeammateProcessCard({ item, actions }: RowProps<'work_group'>) {
  const elapsed = useTeammateElapsedTitle(item.isStreaming, item.startedAtMs, item.durationMs)
  // The attention label counts only while the work streams, and an empty one falls through to the
  // elapsed title.
  const title = (item.isStreaming && actions.companionAttentionLabel) || elapsed
  return (
    <TeammateProcess id={item.key} title={title} running={item.isStreaming}>
      <TeammateProcessContents item={item} actions={actions} />
    </TeammateProcess>
  )
}

const isWork = ({ type }: MessageRenderItem) => type === 'thinking' || type === 'tool_group'

/**
 * One entry is either a content segment with a single item or a work segment with a list of items.
 */
type Segments = WorkSegment<MessageRenderItem>[]

/** An answer may grow among the work: what lies before it keeps its segments and is not drawn again. */
function useSteadySegments(leaves: readonly MessageRenderItem[]): Segments {
  // The previous result, kept in a ref because replacing it must not cause another draw.
  const last = useRef<Segments>([])
  return useMemo(() => {
    // The map finishes before the assignment takes place, so each lookup inside it still reads the
    // previous list.
    last.current = segmentTeammateWork(leaves, isWork).map((segment, at) => {
      const before = last.current[at]
      // Segments are compared by position. With work, content, work, an answer growing in the
      // middle leaves positions 0 and 2 with the same item references, so their old objects come
      // back. A segment inserted in front shifts the later ones, which then get new objects.
      // Content is always taken new.
      const isSame = before?.kind === 'work' && segment.kind === 'work' && sameElementRefs(before.items, segment.items)
      return isSame ? before : segment
    })
    return last.current
  }, [leaves])
}

function TeammateProcessContents({ item, actions }: RowProps<'work_group'>) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const Row = useRowView()
  const { loaders, leaves } = useMemo(() => flattenWork(item), [item])
  const segments = useSteadySegments(leaves)
  // Rows inside lose the companion avatar and are marked as part of a process. Without the memo
  // this would be a new object on every draw, and all activities would be drawn again.
  const inner = useMemo(() => ({ ...actions, companionAvatar: undefined, intermediateProcess: true }), [actions])
  // The second argument stays at its default of true, so the loaders are held from mount to
  // unmount.
  useVisibleDetails(loaders)
  return (
    <>
      {segments.map((segment, index) => {
        // Only the last segment can still be running. With three segments in a streaming group,
        // indexes 0 and 1 already read as finished and index 2 does not.
        const last = index === segments.length - 1
        return segment.kind === 'content' ? (
          <Row key={segment.key} item={segment.item} actions={inner} />
        ) : (
          <TeammateProcessActivities
            key={segment.key}
            id={`${item.key}:${segment.key}`}
            items={segment.items}
            actions={inner}
            streaming={item.isStreaming && last}
            last={last}
          />
        )
      })}
      {!item.isStreaming && loaders.some(({ loading }) => loading) ? (
        <Spinner size={iconSize.sm} color={colors.textTertiary} />
      ) : null}
      {loaders.map((loader) =>
        loader.failed ? (
          <Touchable key={loader.key} onPress={loader.retry} style={styles.retry}>
            <Text style={styles.retryText}>{t('message.renderer.retryToolInput')}</Text>
          </Touchable>
        ) : null,
      )}
    </>
  )
}

/**
 * streaming is true only where last is too; last stays true after the stream has ended, since it
 * also places the segment at the foot of the block.
 */
interface TeammateProcessActivitiesProps {
  id: string
  items: readonly MessageRenderItem[]
  actions: MessageRowActions
  streaming: boolean
  last: boolean
}

const TeammateProcessActivities = memo(function TeammateProcessActivities(props: TeammateProcessActivitiesProps) {
  const { id, items, actions, streaming, last } = props
  const { t } = useTranslation()
  const { screenWidth } = actions
  const contentLayout = useMemo(() => buildMessageContentLayout({ screenWidth }), [screenWidth])
  const { activities, toolActivitiesByChildKey } = useMemo(
    () => projectMobileWorkActivities(items, streaming, true),
    [items, streaming],
  )
  // A thinking item sets the flag even when the summary of the activities does not report any
  // thinking.
  const summary = useMemo(() => {
    const work = summarizeTeammateWork(activities)
    return { ...work, thinking: work.thinking || items.some(({ type }) => type === 'thinking') }
  }, [activities, items])
  // Without tools the segment runs for as long as it streams. With tools the summary must also
  // report something running, so the spinner can stop between two calls.
  const hasTools = summary.toolCount > 0
  return (
    <TeammateWorkSegment
      id={id}
      title={teammateWorkSummaryText(summary, streaming, t)}
      running={streaming && (summary.running || !hasTools)}
      hasTools={hasTools}
      last={last}
    >
      {items.flatMap(({ key }) =>
        (toolActivitiesByChildKey.get(key) ?? []).map((activity) => (
          <WorkToolActivityRow key={activity.key} actions={actions} activity={activity} contentLayout={contentLayout} />
        )),
      )}
    </TeammateWorkSegment>
  )
})

const createStyles = (colors: Palette) =>
  ({
    retry: { minHeight: 44, justifyContent: 'center' },
    retryText: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
