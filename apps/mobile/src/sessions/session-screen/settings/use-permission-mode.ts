/*
 * Offers the permission modes of a task's agent and applies the chosen one. The stored mode is
 * normalised first, so an unknown value counts as 'ask' in the comparison, the confirmation and
 * the display alike. A real change goes through the optimistic session change, which shows it at
 * once and restores the old mode on failure.
 */
import { useCallback } from 'react'
import type { MobileChoiceOption } from '@/device-link/provider/catalogs/agent-capabilities'
import { useTranslation } from '@/i18n/use-translation'
import { permissionOptionsForDisplay } from '@/models/pickers/permission-options'
import { showConfirm } from '@/ui/sheets/confirm'
import { useSessionScreen } from '../session-screen-context'
import { FALLBACK_PERMISSION_MODES, permissionModeOrAsk, requiresFullAccessConfirmation } from './permission-mode'
import { useOptimisticSessionChange } from './use-optimistic-session-change'
import { useSessionCapabilities } from './use-session-capabilities'

export interface PermissionChoice {
  active: string
  options: readonly MobileChoiceOption[]
  select: (mode: string) => Promise<void>
}

/** How freely the agent acts, and the change of that. */
export function usePermissionMode(): PermissionChoice {
  const { t } = useTranslation()
  const { place, session } = useSessionScreen()
  const { capabilities } = useSessionCapabilities()
  const change = useOptimisticSessionChange()
  const active = permissionModeOrAsk(session?.permissionMode)
  // An empty list falls back just like missing capabilities, and the ids then double as labels.
  const offered = capabilities?.permissionModes.length
    ? capabilities.permissionModes
    : FALLBACK_PERMISSION_MODES.map((id) => ({ id, label: id }))
  const select = useCallback(
    async (wanted: string) => {
      const mode = permissionModeOrAsk(wanted)
      // Compared after normalising: an unknown wish becomes 'ask' and does nothing if 'ask' is
      // already active.
      if (mode === active) return
      // Going from 'plan' to 'bypassPermissions' asks first, the way back does not.
      if (requiresFullAccessConfirmation(active, mode) && !(await confirmFullAccess(t))) return
      await change((host) => host.setPermissionMode(place.sessionId, mode), { permissionMode: mode })
    },
    [active, change, place.sessionId, t],
  )
  return { active, options: permissionOptionsForDisplay(offered, active), select }
}

export const confirmFullAccess = (t: (key: string) => string): Promise<boolean> =>
  showConfirm({
    title: t('interaction.permission.fullAccess.title'),
    message: t('interaction.permission.fullAccess.message'),
    cancelLabel: t('session.common.cancel'),
    confirmLabel: t('interaction.permission.fullAccess.confirm'),
    ...{ destructive: true, cancelable: true },
  })
