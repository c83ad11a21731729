import type { QueuedTextMessage } from 'tamber-shared/records'
import type { Clock } from '@/lib/clock'
import type { MobileAttachment } from '../attachments/attachment-record'
import type { DurableOutbox } from '../records/durable-outbox'
import type { OutboxRecord, RetainedUpload } from '../records/outbox-record'

export type OutboxSessionPolicy = 'deliver' | 'wait' | 'discard'

/** What a delivery needs to know of the computer's queue. */
export interface DeliveryProjection {
  pendingQueue: readonly { clientId: string }[]
  /** 1: the computer takes each client id once, however often it is sent. */
  inputDeliveryVersion?: unknown
  clearBoundaryMs?: unknown
}

/** All that a delivery does outside the ledger. Steps fail when the account or the record has changed meanwhile. */
export interface OutboxDeliveryOptions {
  store: Pick<DurableOutbox, 'ready' | 'getSnapshot' | 'update' | 'remove'>
  /** The account is still the one that is served. */
  isCurrent: () => boolean
  canRun: (record: OutboxRecord) => boolean
  sessionPolicy: (record: OutboxRecord) => Promise<OutboxSessionPolicy>

  upload: (record: OutboxRecord, entry: RetainedUpload) => Promise<MobileAttachment>
  discardUploads: (record: OutboxRecord, attachments: readonly MobileAttachment[]) => void
  prepare: (record: OutboxRecord) => Promise<QueuedTextMessage>
  beforeEnqueue: (record: OutboxRecord) => Promise<void>
  /** The computer's answer is its queue as it stands afterwards. */
  enqueue: (record: OutboxRecord) => Promise<unknown>
  /**
   * The computer has just been found to have the input, by its answer or in its queue or history. What follows from that
   * is done before the record says so: an app that ends in between finds it open, and does it again.
   */
  noteTaken: (record: OutboxRecord) => Promise<void>
  withdraw: (record: OutboxRecord) => Promise<DeliveryProjection>

  knownProjection: (record: OutboxRecord) => DeliveryProjection | undefined
  readProjection: (record: OutboxRecord) => Promise<DeliveryProjection>
  applyProjection: (record: OutboxRecord, projection: unknown) => void
  /** The message stands in the session's history on the computer. */
  history: (record: OutboxRecord) => Promise<boolean>
  /** The phone has kept the history that shows the message; without this step it keeps none. */
  cacheHistory?: (record: OutboxRecord) => Promise<boolean>

  /** Takes the sent text out of the composer's stored draft, if it still stands there; gives the record as it is then. */
  reconcileDraft: (record: OutboxRecord) => Promise<OutboxRecord>
  cleanup: (record: OutboxRecord, discardsUploads: boolean) => Promise<void>
  describeError: (error: unknown) => string
  trace?: (message: string, data: Record<string, unknown>) => void
  clock?: Clock
}
