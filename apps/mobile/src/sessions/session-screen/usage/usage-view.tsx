import { useTranslation } from '@/i18n/use-translation'
import { appTexts } from '@/labels/presentation-text'
import { summarizeContextUsage } from '@/models/usage/context-usage'
import { canUseLocalCodexRateLimitControl } from '@/models/usage/session-subscription'
import { UsageCostDetails } from '@/models/usage/usage-cost-details'
import { ContextSheetGroup, ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import type { RemoteSession } from '../../store/remote-session'
import { useSessionScreen } from '../session-screen-context'
import { CodexLimitsGroup } from './codex-limits-group'
import { AccountRows, useAccountName, useMemoryText } from './session-usage-summary'
import type { TaskUsage } from './use-task-usage'

/** What the task's costs, limits and memory consist of. */
export function UsageView({ session, usage }: { session: RemoteSession; usage: TaskUsage }) {
  const { t } = useTranslation()
  const { place } = useSessionScreen()
  const text = (key: string) => t(`session.menu.usage.${key}`)
  const { costBreakdown, estimateFailed, contextUsage, contextError } = usage
  const accountName = useAccountName(usage)
  const memory = contextUsage ? summarizeContextUsage(contextUsage, appTexts) : null
  return (
    <>
      <UsageCostDetails
        deviceId={place.deviceId}
        rows={costBreakdown === undefined && estimateFailed ? null : costBreakdown}
      />
      {canUseLocalCodexRateLimitControl(session) ? (
        <CodexLimitsGroup />
      ) : (
        <ContextSheetGroup label={accountName || text('quota')} footer={text('resetNames')}>
          <AccountRows usage={usage} />
        </ContextSheetGroup>
      )}
      <ContextSheetGroup label={`${text('memory')} · ${useMemoryText(usage)}`}>
        {memory?.rows.map(({ label, value }) => (
          <ContextSheetRow key={label} label={label} detail={value} detailLines={3} />
        ))}
      </ContextSheetGroup>
      {memory === null && contextError ? <ContextSheetNote text={text('memoryUnknown')} /> : null}
    </>
  )
}
