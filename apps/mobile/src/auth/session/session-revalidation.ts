import type { Timer } from '@/lib/clock'
import { setMobileAuthOwner } from '../auth-owner'
import { readPersistedAuthSession } from './persisted-session'
import type { SessionCore } from './session-core'
import { refreshSession } from './session-refresh'

const FIRST_DELAY_MS = 5_000
const LONGEST_DELAY_MS = 60_000

function isNeeded({ current }: SessionCore): boolean {
  const { initialized, accessToken, user, restorePending, addingAccount } = current
  return initialized && !accessToken && (user !== null || restorePending) && !addingAccount
}

/** While a user is shown whose session is not confirmed, tries again at growing intervals and at each return to the app. */
export function revalidateWhileUnconfirmed(core: SessionCore): () => void {
  let end: (() => void) | null = null
  const follow = () => {
    if (isNeeded(core)) end ??= startLoop(core)
    else {
      end?.()
      end = null
    }
  }
  const unsubscribe = core.state.subscribe(follow)
  follow()
  return () => {
    unsubscribe()
    end?.()
  }
}

function startLoop(core: SessionCore): () => void {
  const { clock, appState } = core.ports
  let ended = false
  let timer: Timer | null = null
  let attempts = 0

  const schedule = () => {
    if (ended) return
    attempts++
    clock.clearTimeout(timer)
    timer = clock.setTimeout(attempt, Math.min(FIRST_DELAY_MS * 2 ** attempts, LONGEST_DELAY_MS))
  }
  const attempt = async () => {
    if (ended) return
    try {
      if (await refreshSession(core)) return
      if (await readPersistedAuthSession()) return schedule()
      if (ended) return
      setMobileAuthOwner(null)
      core.update({ user: null, restorePending: false })
    } catch {
      schedule()
    }
  }

  const unsubscribe = appState.subscribe(() => {
    if (appState.get() === 'active') void attempt()
  })
  // Not before this loop is known to whoever started it: an attempt changes the state that decides over it.
  void Promise.resolve().then(attempt)
  return () => {
    ended = true
    clock.clearTimeout(timer)
    unsubscribe()
  }
}
