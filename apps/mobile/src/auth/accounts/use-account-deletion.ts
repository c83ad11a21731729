import { useEffect, useState } from 'react'
import type { DeletionAvailability, DeletionChallenge } from 'tamber-shared/auth'
import { useAuth } from '../auth-context'
import { accountDeletionErrorText } from './account-deletion-error'

/** Asks whether the account can be deleted, has a code sent, and deletes the account with it. */
export function useAccountDeletion() {
  const { getAccountDeletionAvailability, requestAccountDeletionChallenge, confirmAccountDeletion } = useAuth()
  const [loading, setLoading] = useState(true)
  const [availability, setAvailability] = useState<DeletionAvailability | null>(null)
  const [challenge, setChallenge] = useState<DeletionChallenge | null>(null)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)

  useEffect(() => {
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
  }, [getAccountDeletionAvailability])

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
    sendCode: () => run(async () => setChallenge(await requestAccountDeletionChallenge())),
    confirm: (code: string) =>
      run(async () => {
        if (challenge) await confirmAccountDeletion({ receiptToken: challenge.receiptToken, code })
      }),
  }
}
