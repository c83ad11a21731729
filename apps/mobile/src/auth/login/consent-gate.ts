/*
 * Runs a sign-in action at once when the terms are ticked, and otherwise parks it and asks.
 * Agreeing ticks the box and runs the parked action if the sign-in still stands where it did;
 * disagreeing drops it. Only one action is parked at a time, so a newer one replaces it.
 */
import { useCallback, useRef, useState } from 'react'
import { Keyboard } from 'react-native'
import { acceptPrivacyConsent } from '../analytics/analytics-consent'
import { initMobileOxbow } from '../analytics/oxbow'
import { useAuth } from '../auth-context'
import { type ConsentStamp, canResumePendingConsent, makeConsentStamp } from './login-input-rules'

/** Recording the consent never holds up a sign-in. */
function recordConsent(): void {
  void acceptPrivacyConsent()
    .then(initMobileOxbow)
    .catch(() => undefined)
}

/** Holds each sign-in back until the user has accepted the terms. */
export function useConsentGate(additionalAccount: boolean) {
  const { loginState, isBusy, isAuthenticated } = useAuth()
  const [checked, setChecked] = useState(false)
  const [asking, setAsking] = useState(false)
  const pending = useRef<{ action: () => void; stamp: ConsentStamp } | null>(null)
  const stamp = makeConsentStamp(loginState?.step, isBusy, !additionalAccount && isAuthenticated)
  const latest = useRef(stamp)
  // Refreshed on each render, because agree is created once and would otherwise compare with the
  // stamp of the first render.
  latest.current = stamp

  const run = useCallback(
    (action: () => void) => {
      if (checked) {
        recordConsent()
        action()
        return
      }
      Keyboard.dismiss()
      pending.current = { action, stamp: latest.current }
      setAsking(true)
    },
    [checked],
  )
  const agree = useCallback(() => {
    setChecked(true)
    setAsking(false)
    recordConsent()
    const deferred = pending.current
    // Emptied before the action runs, so a second tap on agree finds nothing to start.
    pending.current = null
    // The sign-in may have moved on while the question stood there.
    if (deferred && canResumePendingConsent(deferred.stamp, latest.current)) deferred.action()
  }, [])
  const disagree = useCallback(() => {
    pending.current = null
    setAsking(false)
  }, [])
  return { checked, asking, run, agree, disagree, toggle: () => setChecked(!checked) }
}

export type ConsentGate = ReturnType<typeof useConsentGate>
