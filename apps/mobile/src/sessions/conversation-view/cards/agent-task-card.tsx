/*
 * Shows a task given to another agent as a foldable card. The tool call and the update of the row
 * are merged into one model, and everything visible is derived from that: the title, a subtitle of
 * short facts, the details in the body and the status icon. The status key and the icon are
 * exported too, and both accept any string, so a status they don't know still gets a defined
 * result.
 */
import { Bot, CircleAlert, CircleCheck, CircleDashed, CircleStop } from 'lucide-react-native'
import { useMemo } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { formatCompactTokens } from '@/labels/tasks/remote-money'
import { asRecord } from '@/lib/read-record'
import { withKeys } from '@/lib/with-keys'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, textStyles } from '@/theme/tokens'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { buildAgentTaskCardModel } from '../../conversation/agents/agent-task-card'
import { storedAgentTaskStatus } from '../../conversation/agents/agent-task-status'
import type { AgentTaskProvider } from '../../conversation/agents/agent-task-updates'
import { formatLocalizedDuration } from '../localized-duration'
import type { RowProps } from '../row-actions'
import { buildMessageHierarchyLayout } from '../view-layouts'
import { FoldablePanel } from './foldable-panel'

/**
 * Typed by provider, so adding one to the union fails to compile until it has a name here.
 */
const PROVIDERS: Record<AgentTaskProvider, string> = { 'claude-code': 'Claude Code', codex: 'Codex', pi: 'Pi' }
const STATUS: Record<string, string> = {
  running: 'statusRunning',
  completed: 'statusCompleted',
  failed: 'statusFailed',
  stopped: 'statusStopped',
}
/**
 * Looks at own properties only; otherwise a status such as "toString" would find an inherited
 * member and yield a nonsense key. "failed" gives "message.renderer.statusFailed", and an unknown
 * status gives undefined.
 */
export const agentTaskStatusKey = (status: string): string | undefined =>
  Object.hasOwn(STATUS, status) ? `message.renderer.${STATUS[status]}` : undefined

/** Work that the agent handed to another agent. */
export function AgentTaskCard({ item, actions }: RowProps<'agent_task'>) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { screenWidth } = actions
  const { toolCall, update } = item
  const layout = useMemo(() => buildMessageHierarchyLayout({ screenWidth, summaryCount: 0 }), [screenWidth])
  // The tool call may be absent, hence the optional reads: its fields then arrive as undefined and
  // the model has to be built from the update and the stored status.
  const model = useMemo(
    () =>
      buildAgentTaskCardModel({
        toolName: toolCall?.label,
        toolInput: asRecord(asRecord(toolCall?.source.content)?.input),
        update,
        result: toolCall?.secondaryBody,
        persistedStatus: storedAgentTaskStatus(item),
      }),
    [item, toolCall, update],
  )
  const statusKey = agentTaskStatusKey(model.status)
  // Numbers are tested against undefined and not for truth, so a count of 0 is still turned into
  // text and shown. Parts that come out false or undefined are filtered away before joining, which
  // leaves no stray separators.
  const subtitle = [
    PROVIDERS[model.provider],
    statusKey && t(statusKey),
    model.totalTokens !== undefined && `${formatCompactTokens(model.totalTokens)} tokens`,
    model.toolUses !== undefined && t('message.renderer.toolUseCount', { n: model.toolUses }),
    model.durationMs !== undefined && formatLocalizedDuration(model.durationMs),
  ]
  // Here plain truthiness is right, since an empty string is as good as no detail. If nothing
  // remains, the body shows a single line saying so instead of opening onto nothing.
  const details = [
    model.description,
    model.spawnedAgentName && t('message.renderer.subagentStarted', { name: model.spawnedAgentName }),
    model.summary,
    model.lastToolName && t('message.renderer.recentTool', { name: model.lastToolName }),
    model.outputFile && t('message.renderer.outputFile', { file: model.outputFile }),
  ].filter(Boolean)
  return (
    <FoldablePanel
      blockId={item.key}
      title={
        model.title ? `${t('message.renderer.subagent')} · ${model.title}` : t('message.renderer.subagentTaskTitle')
      }
      subtitle={subtitle.filter(Boolean).join(' · ')}
      layout={layout}
      variant="card"
      chevronPosition="trailing"
      chevronSize={14}
      leadingIcon={<Bot size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textSecondary} />}
      trailingMeta={<AgentTaskStatusIcon status={model.status} />}
      testID="message.agentTaskToggle"
    >
      <View style={{ gap: layout.stackSmallGap }}>
        {withKeys(details.length > 0 ? details : [t('message.renderer.noMoreDetail')], String).map(({ key, item }) => (
          <Text key={key} selectable style={styles.detail}>
            {item}
          </Text>
        ))}
      </View>
    </FoldablePanel>
  )
}

/**
 * Running is the one state that moves. Failure alone takes the error colour.
 */
export function AgentTaskStatusIcon({ status, size = iconSize.md }: { status: string; size?: number }) {
  const { colors } = useTheme()
  const look = { size, strokeWidth: iconStroke.regular }
  if (status === 'running') return <Spinner size={size} color={colors.textTertiary} />
  if (status === 'completed') return <CircleCheck {...look} color={colors.textPrimary} />
  if (status === 'failed') return <CircleAlert {...look} color={colors.errorText} />
  // A status not known here falls through to the dashed circle, so the header keeps an icon in its
  // trailing place.
  const Glyph = status === 'stopped' ? CircleStop : CircleDashed
  return <Glyph {...look} color={colors.textTertiary} />
}

const createStyles = (colors: Palette) => ({ detail: { ...textStyles.footnote, color: colors.textSecondary } }) as const
