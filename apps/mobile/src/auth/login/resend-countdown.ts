export const RESEND_COUNTDOWN_TICK_MS = 1000

/** The service refuses another code to the same address for this long. */
export const RESEND_AFTER_MS = 60_000

/** Whole seconds until a new code may be asked for. */
export function resendCountdownRemaining(deadline: number, now: number): number {
  return Math.ceil((deadline - now) / 1000)
}

export function formatResendCountdown(template: string, remaining: number): string {
  return template.replace('{seconds}', () => String(remaining))
}
