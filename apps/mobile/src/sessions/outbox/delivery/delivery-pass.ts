import { UPLOADED_OBJECT_LIFETIME_MS } from 'tamber-shared/attachments'
import { i18n } from '@/i18n/i18n'
import { errorMessage, WordedError } from '@/lib/coded-error'
import { isExplicitRemoteNotFoundError } from '../../new-session/remote-not-found'
import type { OutboxPatch } from '../records/durable-outbox'
import {
  isDurableOutboxHandedOff,
  isDurableOutboxSettled,
  isDurableOutboxUnsent,
  type OutboxRecord,
  withDurableUpload,
} from '../records/outbox-record'
import { isPassingDeliveryError, isSupersededDelivery } from './delivery-errors'
import type { DeliveryProjection, OutboxDeliveryOptions } from './delivery-steps'
import { isSafelyUnsentOutboxEnqueueError } from './handoff-conditions'

/** What the engine remembers of a record between its passes. */
export interface DeliveryMemory {
  /** Neither queued nor in the history since then, although the computer had it. */
  missingSince?: number
}

/** Where a sent input was found on its computer. */
type Place = 'queue' | 'history' | 'nowhere'

/** A stored object may go at any time after its week; a day is left for the computer to fetch it. */
const REFRESH_AFTER_MS = UPLOADED_OBJECT_LIFETIME_MS - 86_400_000
/** On computers that would take an input twice: after so long, none of the phone's requests is on its way any more. */
const SETTLED_REQUEST_MS = 60_000
/** An input moves from the queue to the history in moments; one that is in neither for longer was taken out there. */
const MISSING_MS = 10_000

/**
 * One attempt to bring one record further. Each step works on the record as it was last written here: when somebody else
 * has written it since, the pass ends and the next one starts from what stands there then.
 */
export class DeliveryPass {
  private record: OutboxRecord
  private readonly options: OutboxDeliveryOptions
  private readonly isStopped: () => boolean
  private readonly memory: DeliveryMemory
  private readonly now: () => number

  constructor(
    record: OutboxRecord,
    options: OutboxDeliveryOptions,
    context: { isStopped: () => boolean; memory: DeliveryMemory; now: () => number },
  ) {
    this.record = record
    this.options = options
    this.isStopped = context.isStopped
    this.memory = context.memory
    this.now = context.now
  }

  /** Resolves to the record as it stands when there is more to do later, else to null. */
  async run(): Promise<OutboxRecord | null> {
    try {
      return (await this.advance()) ? null : this.record
    } catch (error) {
      if (isSupersededDelivery(error)) return null
      if (isPassingDeliveryError(error)) return this.record
      await this.fail(error)
      return this.record
    }
  }

  /** True when nothing is left to do for this record, or somebody else has taken over. */
  private async advance(): Promise<boolean> {
    // First of all: else the sent text would come back as a draft, to be sent again.
    if (this.record.draftHandoff) this.record = await this.options.reconcileDraft(this.record)
    if (!this.isCurrent()) return true
    const { record } = this
    if (isDurableOutboxSettled(record)) return this.settle('accepted')
    const policy = await this.options.sessionPolicy(record)
    if (!this.isCurrent()) return true
    if (policy === 'wait') return false
    if (policy === 'discard') return this.settle('cancelled')
    if (record.cancelRequested) return this.withdraw()
    if (isDurableOutboxHandedOff(record)) return this.confirm()
    // The user decides about a failed input; it may have arrived all the same.
    if (record.state === 'failed') return !isDurableOutboxUnsent(record) && (await this.isInHistory()) && this.finish()
    return this.handOver()
  }

  private isCurrent(): boolean {
    const { store, isCurrent } = this.options
    return !this.isStopped() && isCurrent() && store.getSnapshot().includes(this.record)
  }

  private async write(patch: OutboxPatch): Promise<void> {
    this.record = await this.options.store.update(this.record, patch)
  }

  private async handOver(): Promise<boolean> {
    const { options } = this
    const mayHaveArrived = !isDurableOutboxUnsent(this.record)
    if (mayHaveArrived) {
      const place = await this.locate()
      if (!this.isCurrent()) return true
      // The answer to an earlier attempt was lost, perhaps with the app that waited for it.
      if (place !== 'nowhere') await options.noteTaken(this.record)
      if (place === 'history') return this.finish()
      if (place === 'queue') return this.noteHandedOff()
    }
    if (!(await this.uploadRetainedFiles())) return true
    const prepared = this.record.prepared ?? (await options.prepare(this.record))
    const projection = options.knownProjection(this.record) ?? (await this.readProjection())
    const takesOnce = projection.inputDeliveryVersion === 1
    const lastSent = this.record.sendAtMs ?? 0
    if (mayHaveArrived && !takesOnce && this.now() - lastSent < SETTLED_REQUEST_MS) return false
    await options.beforeEnqueue(this.record)
    if (!this.isCurrent()) return true

    const { clearBoundaryMs } = projection
    const isBoundary = clearBoundaryMs === null || typeof clearBoundaryMs === 'number'
    await this.write({
      state: 'sending',
      prepared,
      enqueueStarted: true,
      // A computer that takes inputs twice needs the time of the last attempt.
      sendAtMs: takesOnce && lastSent ? lastSent : this.now(),
      ...(takesOnce && isBoundary && this.record.clearBoundaryMs === undefined && { clearBoundaryMs }),
      error: undefined,
    })
    let answer: unknown
    try {
      answer = await options.enqueue(this.record)
    } catch (error) {
      return this.noteEnqueueFailure(error, mayHaveArrived)
    }
    await options.noteTaken(this.record)
    await this.noteHandedOff()
    options.applyProjection(this.record, answer)
    return this.confirm()
  }

  private async noteHandedOff(): Promise<boolean> {
    await this.write({ state: 'host-owned', retrySafe: true, error: undefined })
    return false
  }

  private async noteEnqueueFailure(error: unknown, mayHaveArrived: boolean): Promise<boolean> {
    if (isSupersededDelivery(error)) throw error
    const isUnsent = isSafelyUnsentOutboxEnqueueError(error)
    const isRefused = !isUnsent && !isPassingDeliveryError(error)
    // What an earlier attempt may have brought there stays in doubt.
    const asNew = mayHaveArrived ? {} : { enqueueStarted: false, sendAtMs: undefined }
    if (isRefused) {
      // The next attempt is a new decision of the user, about the conversation as it is then.
      const anew = mayHaveArrived ? {} : { prepared: undefined }
      const text = this.options.describeError(error)
      await this.write({ state: 'failed', error: text, clearBoundaryMs: undefined, ...asNew, ...anew })
    } else if (isUnsent) await this.write({ state: mayHaveArrived ? 'confirming' : 'queued', ...asNew })
    else await this.write({ state: 'confirming' })
    return false
  }

  /** False when the pass is over. */
  private async uploadRetainedFiles(): Promise<boolean> {
    const { options } = this
    await this.emptyExpiredSlots()
    for (const entry of this.record.uploads) {
      if (this.record.item.attachmentSlots[entry.slot]) continue
      if (!this.isCurrent()) return false
      let attachment: Awaited<ReturnType<typeof options.upload>>
      try {
        attachment = await options.upload(this.record, entry)
      } catch (error) {
        if (isSupersededDelivery(error) || isPassingDeliveryError(error)) throw error
        await this.write({ state: 'failed', error: options.describeError(error), failedUploadSlot: entry.slot })
        return false
      }
      if (!this.isCurrent()) {
        options.discardUploads(this.record, [attachment])
        return false
      }
      try {
        const item = withDurableUpload(this.record, entry.slot, attachment)
        await this.write({ item, failedUploadSlot: undefined })
      } catch (error) {
        options.discardUploads(this.record, [attachment])
        throw error
      }
    }
    if (this.record.item.attachmentSlots.includes(null))
      throw new WordedError(i18n.t('session.row.attachmentUploadFailed'))
    return this.isCurrent()
  }

  /** Objects do not wait forever: after a long time without the computer they are uploaded again from the kept copies. */
  private async emptyExpiredSlots(): Promise<void> {
    const { uploads, item, createdAt, uploadsRefreshedAt, refreshUploads } = this.record
    const isExpired = this.now() - (uploadsRefreshedAt ?? createdAt) > REFRESH_AFTER_MS
    if ((!isExpired && !refreshUploads) || uploads.length === 0 || !isDurableOutboxUnsent(this.record)) return
    const kept = new Set(uploads.map(({ slot }) => slot))
    const expired = item.attachmentSlots.filter((attachment, slot) => attachment !== null && kept.has(slot))
    await this.write({
      item: { ...item, attachmentSlots: item.attachmentSlots.map((held, slot) => (kept.has(slot) ? null : held)) },
      prepared: undefined,
      refreshUploads: undefined,
      uploadsRefreshedAt: this.now(),
    })
    this.options.discardUploads(
      this.record,
      expired.filter((attachment) => attachment !== null),
    )
  }

  private async readProjection(): Promise<DeliveryProjection> {
    const projection = await this.options.readProjection(this.record)
    this.options.applyProjection(this.record, projection)
    return projection
  }
  private async isInHistory(): Promise<boolean> {
    try {
      return await this.options.history(this.record)
    } catch (error) {
      if (isExplicitRemoteNotFoundError(error)) return false
      throw error
    }
  }
  private isQueued({ pendingQueue }: DeliveryProjection): boolean {
    return pendingQueue.some(({ clientId }) => clientId === this.record.item.clientId)
  }
  /** The queue first: an input only ever moves from there to the history. */
  private async locate(): Promise<Place> {
    if (this.isQueued(await this.readProjection())) return 'queue'
    return (await this.isInHistory()) ? 'history' : 'nowhere'
  }

  /** The computer has the input: wait until its history shows it. */
  private async confirm(): Promise<boolean> {
    if (!this.isCurrent()) return true
    if (await this.isInHistory()) return this.finish()
    // It stood there, and the conversation was taken back to before it: no copy will ever show it.
    if (this.record.historyConfirmed) return this.settle('accepted')
    const place = await this.locate()
    if (!this.isCurrent()) return true
    if (place === 'history') return this.finish()
    if (place === 'queue') {
      delete this.memory.missingSince
      return false
    }
    this.memory.missingSince ??= this.now()
    return this.now() - this.memory.missingSince >= MISSING_MS && this.settle('cancelled')
  }

  /** The user took the input back; what the agent has begun stays. */
  private async withdraw(): Promise<boolean> {
    if (isDurableOutboxUnsent(this.record)) return this.settle('cancelled')
    const left = await this.options.withdraw(this.record)
    if (!this.isCurrent()) return true
    if (this.isQueued(left)) return false
    return (await this.isInHistory()) ? this.finish() : this.settle('cancelled')
  }

  private async finish(): Promise<boolean> {
    if (!this.isCurrent()) return true
    const { trace, cacheHistory } = this.options
    const { item, createdAt, historyConfirmed } = this.record
    try {
      const data = { client: item.clientId.slice(0, 8), clickToHistoryMs: this.now() - createdAt }
      trace?.('send history confirmed', data)
    } catch {
      // Who watches must not stand in the way.
    }
    if (!cacheHistory || (await cacheHistory(this.record))) return this.settle('accepted')
    if (this.isCurrent() && !historyConfirmed)
      await this.write({ state: 'host-owned', historyConfirmed: true, error: undefined })
    return false
  }

  /** What was decided first holds: a pass that was cut off here is taken up again at the same place. */
  private async settle(outcome: 'accepted' | 'cancelled'): Promise<boolean> {
    if (!this.isCurrent()) return true
    const { cleanup, store } = this.options
    if (!isDurableOutboxSettled(this.record))
      await this.write({ state: 'host-owned', cleanupOutcome: outcome, error: undefined })
    if (!this.isCurrent()) return true
    await cleanup(this.record, this.record.cleanupOutcome === 'cancelled')
    if (!this.isCurrent()) return true
    await store.remove(this.record)
    return true
  }

  private async fail(error: unknown): Promise<void> {
    if (!this.isCurrent() || isDurableOutboxHandedOff(this.record)) return
    try {
      await this.write({ state: 'failed', error: this.options.describeError(error) || errorMessage(error) })
    } catch (refused) {
      if (!isSupersededDelivery(refused)) throw refused
    }
  }
}
