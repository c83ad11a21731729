/*
 * Keeps the result of reading a linked mail together with the binding it was read for, and gives
 * it out only while that binding still holds. The reading starts once the link is online, and
 * again when the binding changes or somebody retries.
 */
import { useCallback, useEffect, useReducer, useRef, useState } from 'react'
import { useAuth } from '@/auth/auth-context'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import type { MailMessage } from './mail-message'
import { type LinkedMail, type MailPlace, readLinkedMail } from './read-linked-mail'

/** Reads another mail of the same thread. */
export type ReadThreadMail = (url: string) => Promise<MailMessage | null>

/** The mail behind a link of a conversation. What is shown stays, whatever becomes of a later reading. */
export function useLinkedMail({ deviceId, sessionId }: MailPlace, url: string, wantedProvider?: string) {
  const { accountGeneration } = useAuth()
  const link = useDeviceLink(deviceId)
  const invoke = useRef(link.invoke)
  // The newest invoke is reached through the ref, so a changed one neither starts another reading
  // nor gives `read` a new identity, on which the effects of the thread's rows depend.
  invoke.current = link.invoke
  const [attempt, retry] = useReducer((count: number) => count + 1, 0)
  const binding = JSON.stringify([accountGeneration, deviceId, sessionId, url, wantedProvider])
  const [state, setState] = useState<{ binding: string; mail: LinkedMail | null } | null>(null)
  const isOnline = deviceId !== '' && sessionId !== '' && link.status === 'online'

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt reads anew
  useEffect(() => {
    if (!isOnline) return
    let isCurrent = true
    const show = (mail: LinkedMail | null) => {
      if (!isCurrent) return
      setState((known) =>
        known?.binding === binding && known.mail?.message && !mail?.message ? known : { binding, mail },
      )
    }
    // Clears only a result without a message, so that a retry shows as loading instead of failed.
    setState((known) => (known?.binding === binding && !known.mail?.message ? null : known))
    readLinkedMail(invoke.current, { deviceId, sessionId }, url, wantedProvider).then(show, () => show(null))
    return () => {
      isCurrent = false
    }
  }, [isOnline, binding, attempt])

  const read: ReadThreadMail = useCallback(
    async (other) => (await readLinkedMail(invoke.current, { deviceId, sessionId }, other)).message,
    [deviceId, sessionId],
  )
  const shown = state?.binding === binding ? state : null
  // No result yet is not a failure; a result without a message is one, even when it carries a
  // reason.
  return { mail: shown?.mail ?? null, hasFailed: shown !== null && !shown.mail?.message, isOnline, retry, read }
}
