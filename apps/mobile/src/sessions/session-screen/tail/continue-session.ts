import { buildQueuedTextMessage } from '../../composer/queue/queued-text-message'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import { readAuthoritativeEnqueueAcceptance } from '../sends/enqueue-acceptance'
import type { SessionScreenState } from '../session-screen-context'

type Continued = Pick<SessionScreenState, 'place' | 'transport'> & {
  session: NonNullable<SessionScreenState['session']>
}

/** Lets the agent take up its work again. Fails only when the computer did not get the request. */
export async function continueSession({ place, transport, session }: Continued, prompt: string): Promise<void> {
  const { sessionId } = place
  const message = buildQueuedTextMessage(session, prompt, undefined, undefined, { planMode: false })
  const evidence = store.captureInputProjectionRemoteEpoch(sessionId)
  const epoch = store.captureInputProjectionAuthorityEpoch(sessionId)
  try {
    const answer = await transport.input.enqueue(sessionId, message, { sendAtMs: Date.now() })
    store.setInputProjectionIfCurrent(sessionId, answer, epoch)
  } catch (error) {
    // The answer may be what was lost: a second press would make the agent continue twice.
    if (!(await readAuthoritativeEnqueueAcceptance(transport, sessionId, message.clientId, evidence))) throw error
  }
}
