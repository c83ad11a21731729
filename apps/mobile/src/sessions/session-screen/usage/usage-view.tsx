/*
 * Lays out the details behind the usage card: the cost breakdown, the limits of the account, and
 * the parts of the agent's memory. The usage record supplies the figures, and its refresh is
 * handed on so that a redeemed reset has them read again. Where a Codex computer is known, its
 * subscription limits take the place of the general account rows.
 */
import { useTranslation } from '@/i18n/use-translation'
import { appTexts } from '@/labels/presentation-text'
import { summarizeContextUsage } from '@/models/usage/context-usage'
import { UsageCostDetails } from '@/models/usage/usage-cost-details'
import { ContextSheetGroup, ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { useSessionScreen } from '../session-screen-context'
import { CodexLimitsGroup } from './codex-limits-group'
import { AccountRows, useAccountName, useMemoryText } from './session-usage-summary'
import type { TaskUsage } from './use-task-usage'

/** What the task's costs, limits and memory consist of. */
export function UsageView({ usage }: { usage: TaskUsage }) {
  const { t } = useTranslation()
  const { place } = useSessionScreen()
  const text = (key: string) => t(`session.menu.usage.${key}`)
  const { costBreakdown, estimateFailed, contextUsage, contextError, codexHost } = usage
  const accountName = useAccountName(usage)
  const memory = contextUsage ? summarizeContextUsage(contextUsage, appTexts) : null
  // Built once for two uses: as the whole section without a Codex computer, and otherwise as what
  // stands there until that computer's limits are known.
  const account = (
    <ContextSheetGroup label={accountName || text('quota')} footer={text('resetNames')}>
      <AccountRows usage={usage} />
    </ContextSheetGroup>
  )
  // Null tells the cost details that reading failed, undefined that no answer has come yet. A
  // breakdown that did arrive is shown even if the estimate failed.
  return (
    <>
      <UsageCostDetails
        deviceId={place.deviceId}
        rows={costBreakdown === undefined && estimateFailed ? null : costBreakdown}
      />
      {codexHost ? (
        <CodexLimitsGroup host={codexHost} onReset={usage.refresh}>
          {account}
        </CodexLimitsGroup>
      ) : (
        account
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
