/*
 * Draws the foldable card for work handed to another agent: its type, description and status on
 * the outside, the nested rows of its conversation and its summary inside. One fold state, kept
 * under the item's key, steers both the shell and the hook that is told which loaders are visible,
 * so opening the card also reports its details as wanted. While those details load or after they
 * failed, a spinner or a retry button stands above whatever rows the item already has.
 */
import { Bot } from 'lucide-react-native'
import { useMemo } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, textStyles } from '@/theme/tokens'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { MessageListActionButton } from '../list/list-action-button'
import { formatLocalizedDuration } from '../localized-duration'
import { loaderOf, useVisibleDetails } from '../process/work-details'
import { type RowProps, useRowView } from '../row-actions'
import { agentTaskStatusKey } from './agent-task-card'
import { CollabCardShell } from './collab-card-shell'
import { useFoldableExpandedState } from './use-foldable-expanded'

/** What another agent did for this one, with its own conversation inside. */
export function SubagentCard({ item, actions }: RowProps<'subagent_group'>) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const Row = useRowView()
  const { header, status, durationMs, summary } = item
  const [expanded, toggle] = useFoldableExpandedState(item.key)
  const loader = loaderOf(item)
  // The hook takes a list, so a missing loader becomes an empty one. The memo keeps the same array
  // while the loader stays the same; without it each render would pass a new list.
  useVisibleDetails(
    useMemo(() => (loader ? [loader] : []), [loader]),
    expanded,
  )
  // Nested rows get a copy without the companion avatar, because `actions` itself must stay
  // unchanged for the rows outside. The memo hands the children one stable object until `actions`
  // changes.
  const inner = useMemo(() => ({ ...actions, companionAvatar: undefined }), [actions])
  const statusKey = agentTaskStatusKey(status)
  // A completed run with a known duration shows the time worked; a duration of 0 counts as known.
  // Otherwise the status gives its own words, and a status without a key gives a falsy value,
  // which the subtitle's filter drops together with its separator.
  const statusText =
    status === 'completed' && durationMs !== undefined
      ? t('message.renderer.workedDuration', { duration: formatLocalizedDuration(durationMs) })
      : statusKey && t(statusKey)
  const retry = t('message.renderer.retryToolInput')
  return (
    <CollabCardShell
      controlledExpanded={expanded}
      onControlledToggle={toggle}
      leadingIcon={<Bot size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textTertiary} />}
      title={
        header.subagentType
          ? t('message.renderer.subagentTyped', { type: header.subagentType })
          : t('message.renderer.subagent')
      }
      subtitle={[header.description, statusText].filter(Boolean).join(' · ')}
      screenWidth={actions.screenWidth}
      testID="message.subagentToggle"
    >
      {(layout) => (
        <View style={{ gap: layout.stackGap }}>
          {loader?.loading ? <Spinner size={iconSize.md} color={colors.textTertiary} /> : null}
          {loader?.failed ? (
            <MessageListActionButton
              accessibilityLabel={retry}
              disabled={loader.loading}
              onPress={loader.retry}
              testID="message.subagentDetailsRetry"
            >
              <Text style={styles.detail}>{retry}</Text>
            </MessageListActionButton>
          ) : null}
          {item.childItems.map((child) => (
            <Row key={child.key} item={child} actions={inner} />
          ))}
          {summary ? (
            <View>
              <Text style={styles.label}>{t('message.renderer.subagentSummary')}</Text>
              <Text selectable style={styles.detail} testID="message.subagentSummary">
                {summary}
              </Text>
            </View>
          ) : null}
        </View>
      )}
    </CollabCardShell>
  )
}

const createStyles = (colors: Palette) =>
  ({
    detail: { ...textStyles.footnote, color: colors.textSecondary },
    label: { ...textStyles.footnote, fontWeight: fontWeight.medium, color: colors.textPrimary },
  }) as const
