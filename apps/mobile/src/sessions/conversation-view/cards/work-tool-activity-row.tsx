/*
 * Draws a single tool activity as a tool row. It takes the normalized message out of the activity,
 * sums it up for display and hands both to the shared row component, together with the activity's
 * own key. Intent and status come from the activity and are passed as overrides beside the
 * message.
 */
import { useMemo } from 'react'
import type { ToolActivity } from 'tamber-shared/tool-calls/work-activities'
import { useTranslation } from '@/i18n/use-translation'
import type { MobileActivityMessage } from '../../conversation/work/mobile-work-activities'
import type { MessageContentLayout } from '../../message-content-layout'
import { summarizeToolRowPresentation } from '../../presentation/tools/tool-row'
import type { MessageRowActions } from '../row-actions'
import { ToolActionRow } from './tool-action-row'

interface WorkToolActivityRowProps {
  actions: MessageRowActions
  activity: ToolActivity<MobileActivityMessage>
  contentLayout: MessageContentLayout
  onOpenInput?: () => void
}

export function WorkToolActivityRow({ actions, activity, contentLayout, onOpenInput }: WorkToolActivityRowProps) {
  // Needed only to recompute the memoized summary: its texts depend on the language, which is not
  // among the arguments.
  const { language } = useTranslation()
  const { isSessionStreaming } = actions
  const { intentOverride, key, message, status } = activity
  const tool = message.normalized
  // biome-ignore lint/correctness/useExhaustiveDependencies: the texts follow the language
  const row = useMemo(
    () => summarizeToolRowPresentation(tool, { isSessionStreaming, intentOverride, statusOverride: status }),
    [tool, isSessionStreaming, intentOverride, status, language],
  )
  return (
    <ToolActionRow
      actions={actions}
      contentLayout={contentLayout}
      onOpenInput={onOpenInput}
      row={row}
      rowKey={key}
      tool={tool}
    />
  )
}
