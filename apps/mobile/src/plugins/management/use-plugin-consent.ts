/*
 * Exposes the consent request an operation waits with, whether to show it, and a way to answer it.
 * `answer` compares the question captured at render with the controller's present state, and
 * silently does nothing if they differ.
 */
import { useEffect, useRef, useState } from 'react'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import type { PluginManagement } from './use-plugin-management'

/** The question that an operation waits with. An answer never reaches another question than the one that was read. */
export function usePluginConsent({ state, controller, active }: PluginManagement & { active: boolean }) {
  // Holds the account of the first render; after a change of account, answers are dropped.
  const [owner] = useState(getMobileAuthOwner)
  const latest = useRef({ controller, active })
  latest.current = { controller, active }
  useEffect(
    () => () => {
      latest.current = { controller: null, active: false }
    },
    [],
  )
  const consent = state?.receipt?.consent
  const operationId = state?.operationId
  return {
    consent,
    visible: active && state?.outcome === 'confirmation' && consent !== undefined,
    answer(accepted: boolean): void {
      // Read afresh, since the rendered state may lag: an answer to request 1 is dropped once
      // request 2 is open.
      const now = controller?.getState()
      const isShown =
        latest.current.active && latest.current.controller === controller && isMobileAuthOwnerCurrent(owner)
      const isOpen =
        now?.online === true &&
        !now.busy &&
        now.outcome === 'confirmation' &&
        now.operationId === operationId &&
        now.receipt?.consent?.requestId === consent?.requestId
      if (isShown && isOpen) void controller?.answer(accepted)
    },
  }
}
