import { transientRetryDelayMs } from 'tamber-shared/remote-errors'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { i18n } from '@/i18n/i18n'
import { type Clock, sleep } from '@/lib/clock'
import { WordedError } from '@/lib/coded-error'
import { asRecord, readName } from '@/lib/read-record'
import { isTransientRemoteError } from '@/lib/remote-error'
import { isPassingDeliveryError } from '../../outbox/delivery/delivery-errors'
import type { BrumeWorkerForm } from '../../team/actions/worker-fields'
import { normalizeCreateSessionResult } from '../draft/new-session-draft'

/** With their pauses long enough for a connection that was just lost. */
const ATTEMPTS = 6

/** The computer that is to have the task, for as long as the account stays the same. */
export interface CreationHost {
  openLink: (deviceId: string) => Promise<unknown>
  transport: MobileTamberTransport
  /** Called once the computer has the task. */
  startTeam?: (sessionId: string, team: BrumeWorkerForm) => void
}

export interface SessionOrder {
  sessionId: string
  deviceId: string
  options: Record<string, unknown>
  /** Called when the computer can be asked, before it is. */
  onAsk: () => Promise<void>
}

/**
 * Creates the session under the id that the phone chose. After every doubtful answer the computer is asked whether it has
 * that session, so that however often this is repeated, there is one.
 */
export async function createSessionIdempotent(
  { sessionId, deviceId, options, onAsk }: SessionOrder,
  { openLink, transport }: CreationHost,
  { check, clock }: { check: () => void; clock: Clock },
): Promise<{ workDir: string | null }> {
  let isAsked = false
  const create = async () => {
    await openLink(deviceId)
    check()
    await onAsk()
    isAsked = true
    const made = normalizeCreateSessionResult(await transport.createSession({ ...options, id: sessionId }))
    if (!made) throw new WordedError(i18n.t('session.new.noSessionIdReturned'))
    if (made.sessionId !== sessionId) throw new WordedError(i18n.t('session.new.sessionIdNotAdopted'))
    return { workDir: made.workDir ?? null }
  }
  for (let attempt = 0; ; attempt++) {
    try {
      const made = await create()
      check()
      return made
    } catch (error) {
      check()
      const found = await findSession(sessionId, deviceId, { openLink, transport })
      check()
      if (found) return found
      // Once asked, a computer that is out of reach for a moment may have made it.
      const mayPass = isAsked ? isPassingDeliveryError(error) : isTransientRemoteError(error)
      if (attempt + 1 >= ATTEMPTS || !mayPass) throw error
      await sleep(transientRetryDelayMs(attempt), clock)
      check()
    }
  }
}

/** Whether the computer has exactly this session; what it cannot say counts as no. */
async function findSession(
  sessionId: string,
  deviceId: string,
  { openLink, transport }: CreationHost,
): Promise<{ workDir: string | null } | null> {
  try {
    await openLink(deviceId)
    const session = asRecord(await transport.getSession(sessionId))
    return session?.id === sessionId ? { workDir: readName(session.workingDir) } : null
  } catch {
    return null
  }
}
