import type { Timer } from '@/lib/clock'
import { setMobileAuthOwner } from '../auth-owner'
import { readPersistedAuthSession } from './persisted-session'
import type { SessionCore } from './session-core'
import { refreshPauseMs, refreshSession } from './session-refresh'

function isNeeded({ current }: SessionCore): boolean {
  const { initialized, accessToken, user, restorePending, addingAccount } = current
  return initialized && !accessToken && (user !== null || restorePending) && !addingAccount
}

/**
 * While a user is shown whose session is not confirmed, tries again at growing intervals, at each return to the app and
 * when the phone's network changes.
 */
export function revalidateWhileUnconfirmed(core: SessionCore): () => void {
  const { appState, followNetwork } = core.ports
  let loop: ReturnType<typeof startLoop> | null = null
  const follow = () => {
    if (isNeeded(core)) loop ??= startLoop(core)
    else {
      loop?.end()
      loop = null
    }
  }
  const tryAtOnce = () => {
    core.refreshPause = null
    void loop?.attempt()
  }
  const unsubscribe = [
    core.state.subscribe(follow),
    appState.subscribe(() => {
      if (appState.get() === 'active') tryAtOnce()
    }),
    followNetwork?.(tryAtOnce),
  ]
  follow()
  return () => {
    for (const end of unsubscribe) end?.()
    loop?.end()
  }
}

function startLoop(core: SessionCore) {
  const { clock } = core.ports
  let ended = false
  let timer: Timer | null = null
  let attempts = 0

  const schedule = () => {
    if (ended) return
    attempts++
    clock.clearTimeout(timer)
    timer = clock.setTimeout(attempt, refreshPauseMs(attempts))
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

  // Not before this loop is known to whoever started it: an attempt changes the state that decides over it.
  void Promise.resolve().then(attempt)
  return {
    attempt,
    end(): void {
      ended = true
      clock.clearTimeout(timer)
    },
  }
}
