/*
 * Shows the rate limits of a subscription, a button that redeems a reset, and the rule by which
 * the computer may redeem one itself. The hook holds the figures and talks to the computer; the
 * components here turn them into rows and hand presses back to it. Until there are figures that
 * can be summarised, the caller's children stand in their place. The rule's controls keep no copy
 * of the rule: they show what the last answer said, so a change becomes visible when saving it has
 * brought new limits.
 */
import { type ReactNode, useState } from 'react'
import type { CodexResetRule } from 'tamber-shared/channels'
import type { OpenRecord } from 'tamber-shared/records'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { appTexts } from '@/labels/presentation-text'
import { asRecord, readNumber, readOneOf } from '@/lib/read-record'
import { formatQuotaResetCountdown } from '@/models/usage/account-usage-rows'
import { summarizeAccountRateLimits, summarizeCodexRateLimitReset } from '@/models/usage/codex-limits'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import { ContextSheetChoiceRow } from '@/ui/context-sheet/context-sheet-pills'
import { ContextSheetError, ContextSheetGroup, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { useCodexLimits } from './use-codex-limits'

interface LimitsProps {
  /** The computer that is signed in to the subscription. */
  host: MobileTamberTransport
  /**
   * Runs after the computer has answered a reset request, whatever the outcome, so that the caller
   * can read its own figures again. A request that fails does not call it.
   */
  onReset: () => void
  /** Stands here for as long as the computer tells nothing of the subscription. */
  children: ReactNode
}

/** What is left of the subscription behind the task, and the resets that it holds. */
export function CodexLimitsGroup({ host, onReset, children }: LimitsProps) {
  const { t } = useTranslation()
  const { limits, isResetting, reset, saveRule } = useCodexLimits(host, onReset)
  // One reading of the clock serves the summary, the rows and the countdowns, so they agree with
  // each other within a render. No timer runs here: the countdowns move on when something else
  // renders the group again.
  const now = Date.now()
  const summary = summarizeCodexRateLimitReset(limits, now, appTexts)
  // Covers the first read, a failed first read and limits without a summary. The hooks above have
  // run by then, so their order stays the same when the figures arrive.
  if (!limits || !summary) return children
  const untilReset = (resetsAt: number, minutes: number | null) => formatQuotaResetCountdown(resetsAt, now, t, minutes)
  const rows = [...summarizeAccountRateLimits(limits.rateLimits, now, appTexts, untilReset), ...summary.rows]
  return (
    <>
      <ContextSheetGroup label={t('session.menu.usage.subscription')} footer={t('session.menu.usage.resetNames')}>
        {rows.map(({ label, value }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: windows that are reset at the same time have one name
          <ContextSheetRow key={index} label={label} detail={value} detailLines={2} />
        ))}
      </ContextSheetGroup>
      {summary.canReset ? (
        <MainWindowActionButton
          action={{
            ...{ label: t('session.menu.usage.resetNow'), tone: summary.shouldPrompt ? 'primary' : undefined },
            ...{ busy: isResetting, disabled: isResetting, onPress: () => void reset(), testID: 'session.codexReset' },
          }}
        />
      ) : null}
      {limits.autoUse ? <CodexResetAutoUseControl autoUse={asRecord(limits.autoUse) ?? {}} onSave={saveRule} /> : null}
    </>
  )
}

/**
 * The order here is the order of the choices on screen. Each id is also the end of a translation
 * key, so a new window needs its own text.
 */
const WINDOWS = ['any', 'primary', 'secondary'] as const
const KEPT_CREDITS = [0, 1, 2, 3]

interface AutoUseProps {
  autoUse: OpenRecord
  onSave: (rule: CodexResetRule) => Promise<void>
}

/** Lets the computer redeem a reset by itself as soon as a limit is reached. */
export function CodexResetAutoUseControl({ autoUse, onSave }: AutoUseProps) {
  const { t } = useTranslation()
  const text = (key: string, values?: object) => t(`session.menu.usage.autoReset.${key}`, { ...values })
  const [saving, setSaving] = useState(false)
  const [error, setError] = useState<string | null>(null)
  // Reads the rule from a loose record: anything but a literal true counts as off, an unreadable
  // window becomes 'any', and an unreadable count becomes 0.
  const rule: CodexResetRule = {
    enabled: autoUse.enabled === true,
    window: readOneOf(autoUse.window, WINDOWS) ?? 'any',
    keepCredits: readNumber(autoUse.keepCredits, 0, 99) ?? 0,
  }
  // Sends the whole rule with one part replaced: with { enabled: true, window: 'any', keepCredits:
  // 2 }, choosing 'primary' sends { enabled: true, window: 'primary', keepCredits: 2 }. The
  // controls are disabled meanwhile, since a second change would start from the same old rule and
  // undo the first. A failure is caught before the last line, so the controls are released and
  // stay on the old value with the error beneath.
  const save = async (change: Partial<CodexResetRule>) => {
    setSaving(true)
    setError(null)
    await onSave({ ...rule, ...change }).catch((failure) => setError(humanizeRemoteError(failure)))
    setSaving(false)
  }
  // A count set elsewhere must remain visible as the chosen one: 5 gives the choices 0, 1, 2, 3
  // and 5, while 2 leaves the usual four.
  const kept = KEPT_CREDITS.includes(rule.keepCredits) ? KEPT_CREDITS : [...KEPT_CREDITS, rule.keepCredits]
  return (
    <>
      <ContextSheetGroup footer={text('hint')}>
        <ContextSheetRow
          label={text('title')}
          trailing={
            <NativeSwitch
              accessibilityLabel={text('title')}
              value={rule.enabled}
              onValueChange={(enabled) => void save({ enabled })}
              disabled={saving}
              testID="session.codexAutoReset"
            />
          }
        />
      </ContextSheetGroup>
      {rule.enabled ? (
        <>
          <ContextSheetGroup label={text('window.label')}>
            <ContextSheetChoiceRow
              label={text('window.label')}
              options={WINDOWS.map((id) => ({ id, label: text(`window.${id}`) }))}
              value={rule.window}
              onChange={(id) => void save({ window: readOneOf(id, WINDOWS) ?? 'any' })}
              disabled={saving}
            />
          </ContextSheetGroup>
          <ContextSheetGroup label={text('keep')}>
            <ContextSheetChoiceRow
              label={text('keep')}
              options={kept.map((count) => ({ id: String(count), label: String(count) }))}
              value={String(rule.keepCredits)}
              onChange={(id) => void save({ keepCredits: Number(id) })}
              disabled={saving}
            />
          </ContextSheetGroup>
        </>
      ) : null}
      {error ? <ContextSheetError text={error} /> : null}
    </>
  )
}
