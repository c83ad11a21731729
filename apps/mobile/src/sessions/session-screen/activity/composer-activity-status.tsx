import { type ReactNode, useEffect, useState } from 'react'
import { View } from 'react-native'
import { useDeviceConnection } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { ComposerActivityPill, makeComposerActivityPillStyles } from '../../composer/controls/composer-activity-pill'
import { useSlowSendVisible } from '../../composer/controls/use-slow-send-visible'
import { formatLocalizedSeconds } from '../../conversation-view/localized-duration'
import { readTokenSpeedSnapshot } from '../../presentation/figures/token-rate'
import { useSessionPendingInteractions, useSessionRunStatus } from '../../store/use-session-store'
import { activityLabel, formatTokenCount, formatTokenRate } from './activity-texts'
import { RunningTokenRatePopover } from './running-token-rate-popover'
import { useRunningTokenRateHistory } from './use-token-rate-history'

interface StatusProps {
  deviceId: string
  sessionId: string
  /** Something that has to go through first, whether or not the agent is at work. */
  pendingRecovery?: { label: string; attempt?: number; maxAttempts?: number } | null
  /** The oldest message that is on its way from this phone. */
  sending?: { startedAt: number; phase: string } | null
  /** The agent is about to begin: the place is kept, so that the message just sent does not move when it does. */
  isAwaited?: boolean
}

/** Says above the composer that the agent is at work, for how long, and how fast it writes. */
export function ComposerActivityStatus(props: StatusProps) {
  const { deviceId, sessionId, pendingRecovery, sending = null, isAwaited } = props
  const slowSendPhase = useSlowSendVisible(sending?.startedAt ?? null) && sending ? sending.phase : null
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const run = useSessionRunStatus(sessionId)
  const { startedAt, sideTaskRunning, reconnectAttempt } = run
  // While the agent waits for an answer, the request says so.
  const isAsking = useSessionPendingInteractions(sessionId).length > 0
  const visible = run.isRunning && !isAsking
  // Nobody knows what it does then; the row only keeps its place.
  const isAway = useDeviceConnection(deviceId).status !== 'online'
  const elapsed = formatLocalizedSeconds(useElapsedSeconds(visible ? startedAt : null), { alwaysShowSeconds: true })
  const tokenSpeed = readTokenSpeedSnapshot(run.tokenSpeed)
  const isSuppressed = sideTaskRunning || reconnectAttempt !== null
  const measure = {
    outputTokens: tokenSpeed?.tokens ?? run.outputTokens,
    generationDurationMs: tokenSpeed?.elapsedMs ?? run.generationDurationMs,
    generationReliable: (tokenSpeed !== null || run.generationReliable) && visible && !isSuppressed,
  }
  const sessionKey = JSON.stringify([deviceId, sessionId])
  const history = useRunningTokenRateHistory({
    ...{ ...measure, sessionKey, startedAt, streaming: run.generationActive },
    tokenSpeed: useSameWhileEqual(tokenSpeed),
  })

  if (pendingRecovery && !reconnectAttempt) {
    const { attempt, maxAttempts, label } = pendingRecovery
    const progress = attempt !== undefined && maxAttempts !== undefined ? ` ${attempt}/${maxAttempts}` : ''
    return <StatusRow label={label + progress} live />
  }
  if (!visible && isAwaited && slowSendPhase && !isAway)
    return <StatusRow label={activityLabel(t, null, slowSendPhase)} live />
  if (!visible || isAway) return visible || (isAwaited && !isAsking) ? <View style={styles.row} /> : null
  const rate = isSuppressed ? null : formatTokenRate(history.latestRate)
  const speed = rate !== null ? t('session.screen.tokenRate', { rate }) : null
  const tokens = !isSuppressed && measure.outputTokens > 0 ? formatTokenCount(measure.outputTokens) : null
  const metric = speed ?? (tokens && `↓ ${t('session.screen.tokenCount', { tokens })}`)
  const said = speed ?? (tokens && t('session.screen.tokenCountFull', { tokens }))
  return (
    <StatusRow label={activityLabel(t, reconnectAttempt, slowSendPhase)} live={!!slowSendPhase && !reconnectAttempt}>
      <RunningTokenRatePopover
        key={sessionKey}
        enabled={measure.generationReliable && measure.outputTokens > 0 && measure.generationDurationMs > 0}
        history={history}
        measure={measure}
        label={[elapsed, said].filter(Boolean).join(' · ')}
      >
        <Text numberOfLines={1} style={styles.metric}>
          {[elapsed, metric].filter(Boolean).join(' · ')}
        </Text>
      </RunningTokenRatePopover>
    </StatusRow>
  )
}

interface RowProps {
  label: string
  live: boolean
  children?: ReactNode
}

function StatusRow({ label, live, children }: RowProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <View pointerEvents="box-none" style={styles.row} testID="session.composerActivityStatus">
      <ComposerActivityPill label={label} live={live} />
      {children}
    </View>
  )
}

function useElapsedSeconds(startedAt: number | null): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (startedAt === null) return
    setNow(Date.now())
    const timer = setInterval(() => setNow(Date.now()), 1_000)
    return () => clearInterval(timer)
  }, [startedAt])
  return startedAt === null ? 0 : Math.max(0, Math.floor((now - startedAt) / 1_000))
}

/** The record of before while its figures are the same, so that nothing is measured twice. */
function useSameWhileEqual<Value>(value: Value): Value {
  const text = JSON.stringify(value)
  const [held, setHeld] = useState({ text, value })
  if (held.text === text) return held.value
  setHeld({ text, value })
  return value
}

const createStyles = (colors: Palette) =>
  ({
    row: {
      ...makeComposerActivityPillStyles(colors).composerActivityStatus,
      // The pill has an inner margin on its side.
      paddingRight: spacing.md,
    },
    metric: { ...textStyles.footnote, color: colors.textSecondary, fontVariant: ['tabular-nums'] },
  }) as const
