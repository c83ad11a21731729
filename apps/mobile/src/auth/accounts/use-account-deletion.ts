/*
 * Keeps the state of a deletion screen while the auth context does the requests. Availability is
 * asked for once the account is initialized and again for each new attempt. After that a code is
 * requested, and the challenge that comes back is kept, since confirming needs its receipt token.
 * Both later steps share one runner for the busy flag and the error text.
 */
import { useEffect, useState } from 'react'
import type { DeletionAvailability, DeletionChallenge } from 'tamber-shared/auth'
import { useAuth } from '../auth-context'
import { accountDeletionErrorText } from './account-deletion-error'

/** Asks whether the account can be deleted, has a code sent, and deletes the account with it. */
export function useAccountDeletion() {
  const { initialized, getAccountDeletionAvailability, requestAccountDeletionChallenge, confirmAccountDeletion } =
    useAuth()
  // The number itself means nothing; raising it makes the effect run again.
  const [attempt, setAttempt] = useState(0)
  const [loading, setLoading] = useState(true)
  const [availability, setAvailability] = useState<DeletionAvailability | null>(null)
  const [challenge, setChallenge] = useState<DeletionChallenge | null>(null)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt asks again
  useEffect(() => {
    // Opened by its address, the screen is there before the account.
    if (!initialized) return
    // Set by the cleanup, so an answer to an outdated request cannot overwrite the state of a
    // newer one.
    let left = false
    getAccountDeletionAvailability()
      .then(
        (answer) => !left && setAvailability(answer),
        (failure) => !left && setError(accountDeletionErrorText(failure)),
      )
      .finally(() => !left && setLoading(false))
    return () => {
      left = true
    }
  }, [initialized, getAccountDeletionAvailability, attempt])

  // Turns a failure into `error` text, so the promise it gives back resolves even then; a call
  // made while `busy` is dropped, not queued.
  const run = async (step: () => Promise<void>) => {
    if (busy) return
    setBusy(true)
    setError(null)
    try {
      await step()
    } catch (failure) {
      setError(accountDeletionErrorText(failure))
    } finally {
      setBusy(false)
    }
  }
  return {
    loading,
    availability,
    challenge,
    busy,
    error,
    askAgain() {
      setError(null)
      setLoading(true)
      setAttempt(attempt + 1)
    },
    // A new code replaces the challenge, so `confirm` pairs the code with the latest receipt
    // token.
    sendCode: () => run(async () => setChallenge(await requestAccountDeletionChallenge())),
    confirm: (code: string) =>
      run(async () => {
        if (challenge) await confirmAccountDeletion({ receiptToken: challenge.receiptToken, code })
      }),
  }
}
