import type { PermissionMode } from 'tamber-shared/channels'

const PERMISSION_MODES = ['ask', 'default', 'acceptEdits', 'plan', 'auto', 'bypassPermissions'] as const

export const permissionModeOrAsk = (value: unknown): PermissionMode =>
  PERMISSION_MODES.find((mode) => mode === value) ?? 'ask'

/** Letting the agent do everything is never a slip of the finger. */
export const requiresFullAccessConfirmation = (current: unknown, next: unknown): boolean =>
  permissionModeOrAsk(next) === 'bypassPermissions' && permissionModeOrAsk(current) !== 'bypassPermissions'

/** What a computer that names no modes of its own understands. */
export const FALLBACK_PERMISSION_MODES = ['default', 'ask', 'acceptEdits', 'plan', 'bypassPermissions'] as const
