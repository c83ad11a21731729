import { type LogLevel, log } from '@/lib/log'

/** Never what somebody has said, nor a ticket. */
export const logMobileVoice = (level: LogLevel, message: string, data?: Record<string, unknown>): void =>
  log(level, 'voice', message, data)

export const shortRunId = (runId: string): string => runId.slice(0, 8)
