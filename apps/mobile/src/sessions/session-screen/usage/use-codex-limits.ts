/*
 * Reads a Codex account's limits from one computer, redeems resets and saves the rule for
 * automatic ones. The limits are read on mounting, after each ended turn, and again when the
 * computer or provider changes. Each such change puts a new object into the scope ref; a request
 * remembers the object it started under, and its answer is dropped if another has taken its place.
 * A reset reuses its key until its outcome is known.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import type { CodexResetRule } from 'tamber-shared/channels'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { asRecord, readName, type UnknownRecord } from '@/lib/read-record'
import { isPreconditionFailedRemoteError } from '@/lib/remote-error'
import { showAlert } from '@/platform/device/alerts'
import { useSessionScreen } from '../session-screen-context'
import { useAfterTurn } from './use-after-turn'

const OWN_ACCOUNT = 'openai'
/**
 * An outcome that isn't listed here still raises the alert, with a title and an empty message.
 */
const OUTCOMES: Record<string, string> = {
  reset: 'resetOutcomeReset',
  nothingToReset: 'resetOutcomeNothing',
  noCredit: 'resetOutcomeNoCredit',
  alreadyRedeemed: 'resetOutcomeAlready',
}

/** The account behind a Codex task: how much of it is used up, and the ways to set that back. */
export function useCodexLimits(host: MobileTamberTransport, onReset: () => void) {
  const { t } = useTranslation()
  const { session } = useSessionScreen()
  const providerId = readName(session?.providerId) ?? OWN_ACCOUNT
  // Whatever is known belongs to one account on one computer.
  const scope = useRef({})
  const [limits, setLimits] = useState<UnknownRecord | null>(null)
  const [isResetting, setResetting] = useState(false)
  /** Sent, and not known to have arrived: the next attempt must not redeem a second credit. */
  const pendingKey = useRef<string | null>(null)

  // A failed read becomes null and leaves the known limits as they are.
  const refresh = useCallback(async () => {
    const started = scope.current
    const answer = await host.getCodexRateLimits(...(providerId === OWN_ACCOUNT ? [] : [providerId])).catch(() => null)
    if (scope.current === started && answer) setLimits(answer)
  }, [host, providerId])

  useEffect(() => {
    // The new scope must be set before the refresh below, which captures it. On unmounting, the
    // cleanup changes it once more, so late answers set nothing.
    scope.current = {}
    pendingKey.current = null
    setLimits(null)
    setResetting(false)
    void refresh()
    return () => {
      scope.current = {}
    }
  }, [refresh])
  useAfterTurn(refresh)

  const reset = async () => {
    const started = scope.current
    const isCurrent = () => scope.current === started
    const tell = (title: string, message?: string) =>
      isCurrent() && showAlert({ title: t(`session.screen.${title}`), message: message ?? '' })
    const offered = readName(asRecord(limits?.resetOffer)?.idempotencyKey)
    const key = pendingKey.current ?? offered
    if (!key || isResetting) return
    // An earlier attempt is unresolved and the offer has changed since: 'a' was sent, and now 'b'
    // or nothing is offered. Nothing is redeemed; the user is told and has to press again. If 'a'
    // is still offered, the same key goes out again.
    if (key !== offered) {
      pendingKey.current = null
      await refresh()
      tell('resetReconfirmTitle', t('session.screen.resetOfferExpired'))
      return
    }
    pendingKey.current = key
    setResetting(true)
    try {
      const account = providerId === OWN_ACCOUNT ? [] : [providerId]
      const { outcome, rateLimits } = await host.resetCodexRateLimits(key, ...account)
      if (!isCurrent()) return
      pendingKey.current = null
      onReset()
      if (rateLimits) setLimits(rateLimits)
      else await refresh()
      const said = OUTCOMES[outcome]
      tell(outcome === 'reset' ? 'resetDoneTitle' : 'resetResultTitle', said && t(`session.screen.${said}`))
    } catch (error) {
      if (!isCurrent()) return
      // The request may have arrived nonetheless, so the key is kept for the next attempt.
      if (!isPreconditionFailedRemoteError(error)) return void tell('resetFailedTitle', humanizeRemoteError(error))
      pendingKey.current = null
      // Withdraws the refused offer before reading again, because a failed read would otherwise
      // leave it in place.
      setLimits((known) => known && { ...known, resetOffer: null })
      await refresh()
      tell('resetReconfirmTitle', humanizeRemoteError(error))
    } finally {
      // After a change of scope the flag belongs to the new account and was already reset there.
      if (isCurrent()) setResetting(false)
    }
  }

  const saveRule = async (rule: CodexResetRule) => {
    const started = scope.current
    // Ties the rule to the account whose limits are on display. The error reaches the control as a
    // rejected promise and is shown there.
    const accountKey = readName(asRecord(limits?.autoUse)?.accountKey)
    if (!accountKey) throw new Error('Account unavailable')
    const answer = await host.setCodexResetAutoUse(rule, accountKey, providerId)
    if (scope.current === started) setLimits(answer)
  }
  return { limits, isResetting, reset, saveRule }
}
