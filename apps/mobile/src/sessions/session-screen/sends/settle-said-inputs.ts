import { confirmedHistoryUserClientIds } from '../../outbox/delivery/confirmed-inputs'
import { getCurrentMobileOutboxRecords, mobileDurableOutbox } from '../../outbox/records/mobile-outbox'
import type { SessionScreenState } from '../session-screen-context'

/** Before a conversation goes back: messages that it no longer shows would count as being on their way again. */
export async function settleSaidInputs({ conversation }: Pick<SessionScreenState, 'conversation'>): Promise<void> {
  const said = confirmedHistoryUserClientIds(null, conversation.get()?.messages ?? [])
  const records = getCurrentMobileOutboxRecords().filter(({ item }) => said.has(item.clientId))
  await Promise.allSettled(
    records.map((record) => mobileDurableOutbox.update(record, { state: 'host-owned', cleanupOutcome: 'accepted' })),
  )
}
