type Translate = (key: string, parameters?: Record<string, unknown>) => string

/** Tokens in a second, as precise as anybody cares; null when nothing is known. */
export function formatTokenRate(rate: number | null | undefined): string | null {
  if (rate === null || rate === undefined || !Number.isFinite(rate) || rate < 0) return null
  if (rate === 0) return '0'
  if (rate < 0.1) return '<0.1'
  if (rate >= 99.95) return String(Math.round(rate))
  return rate.toFixed(1).replace(/\.0$/, '')
}

export function formatTokenCount(tokens: number): string {
  const count = Math.max(0, Math.round(tokens))
  return count >= 1_000 ? `${(count / 1_000).toFixed(1)}k` : String(count)
}

export interface ReconnectAttempt {
  kind?: unknown
  attempt?: unknown
  maxAttempts?: unknown
}

const RETRY_KEYS: Record<string, string> = { overload: 'modelBusyRetrying', 'rate-limit': 'rateLimitRetrying' }

/** What the agent is doing right now, in a few words. */
export function activityLabel(t: Translate, reconnect: ReconnectAttempt | null, slowSendPhase: string | null): string {
  if (reconnect) {
    const key = RETRY_KEYS[String(reconnect.kind)] ?? 'networkReconnecting'
    return `${t(`session.screen.${key}`)} ${reconnect.attempt}/${reconnect.maxAttempts}`
  }
  return slowSendPhase ? t(`session.new.slowSend.${slowSendPhase}`) : t('session.screen.thinking')
}
