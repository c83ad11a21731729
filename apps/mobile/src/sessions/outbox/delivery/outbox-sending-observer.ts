/*
 * Compares successive snapshots of one session's unsettled records and turns state changes into
 * calls. `before` holds the last view and `reported` the inputs whose start is not to be told
 * again.
 */
import type { DurableOutbox } from '../records/durable-outbox'
import { isDurableOutboxSettled, type OutboxRecord } from '../records/outbox-record'

/** Tells when inputs of a session begin to be handed over and when that ends. Returns its own unsubscribe. */
export function observeDurableOutboxSending(
  outbox: Pick<DurableOutbox, 'getAccountId' | 'getSnapshot' | 'subscribe'>,
  deviceId: string,
  sessionId: string,
  onStart: (record: OutboxRecord) => void,
  onEnd: (clientId: string) => void,
  accountId: string = outbox.getAccountId(),
): () => void {
  const view = () =>
    new Map(
      outbox
        .getSnapshot()
        .filter(
          (record) =>
            record.accountId === accountId &&
            record.deviceId === deviceId &&
            record.item.sessionId === sessionId &&
            !isDurableOutboxSettled(record),
        )
        .map((record) => [record.item.clientId, record]),
    )
  let before = view()
  // Inputs that were already under way when observing began get no `onStart`, though leaving
  // 'sending' still gives them an `onEnd`.
  const reported = new Set(
    [...before.values()]
      .filter(({ sendAtMs, state }) => sendAtMs !== undefined || state !== 'queued')
      .map(({ item }) => item.clientId),
  )
  return outbox.subscribe(() => {
    const previous = before
    before = view()
    for (const [clientId, record] of before) {
      // Only the step from 'queued' straight to 'sending' counts, and only with a prepared
      // message.
      const begins = record.state === 'sending' && record.prepared && previous.get(clientId)?.state === 'queued'
      if (!begins || reported.has(clientId)) continue
      reported.add(clientId)
      onStart(record)
    }
    // A record that was settled or removed is missing from the new view, which ends its sending as
    // well.
    for (const [clientId, { state }] of previous)
      if (state === 'sending' && before.get(clientId)?.state !== 'sending') onEnd(clientId)
  })
}
