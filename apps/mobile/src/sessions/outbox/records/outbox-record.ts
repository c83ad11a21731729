import type { OpenRecord, QueuedTextMessage } from 'tamber-shared/records'
import { asRecord, readFlag, readMoment, readName, readOneOf } from '@/lib/read-record'
import type { AnnotationRegion } from '../../composer/annotations/annotation-regions'
import type { ComposerDraftHandoff } from '../../composer/drafts/composer-drafts'
import type { NewSessionDraft } from '../../new-session/draft/new-session-draft'
import type { MobileAttachment } from '../attachments/attachment-record'
import { type ChatDestination, validChatDestination } from '../chat-destination'
import type { OutboxItem } from './outbox-item'

/** The phone's own copy of an attachment, for its upload and for another one should the first be lost. */
export interface RetainedUpload {
  slot: number
  fileName: string
  name: string
  mimeType: string
  kind: string
  size: number
  annotated?: true
  annotationRegions?: AnnotationRegion[]
}

const STATES = ['queued', 'sending', 'confirming', 'host-owned', 'failed'] as const
export type OutboxState = (typeof STATES)[number]

/** The first message of a session that the phone creates. */
export interface OutboxCreation extends OpenRecord {
  draft: NewSessionDraft
  deviceName: string
  /** What the user has changed since it failed. */
  edited?: {
    /** Its folder is one of this computer's; missing: the one that it was written for. */
    device?: { deviceId: string; name: string } | undefined
    draft: NewSessionDraft
    worktree?: { baseRepo: string; sourceBranch: string } | undefined
  }
  /** The session gets a worktree of its own, made of this. */
  worktree?: { baseRepo: string; sourceBranch: string }
  /** Since when the computer may have been asked for the session. */
  askedAt?: number
  /** The computer has the session. */
  made?: boolean
  /** The user has archived the task since: its message waits there, and does not bring it back. */
  isPutAway?: boolean
  /** It certainly has none, or none any more: another attempt needs another id. */
  sessionGone?: boolean
  /** The phone has its session deleted: another attempt needs another id. */
  abandoned?: boolean
  /** The app ended before anybody could say whether it worked. */
  interrupted?: boolean
  editReady?: boolean
  cancelled?: boolean
  keepsUploads?: boolean
  originalWorkingDir?: string
  /** The record that this one was written anew from. */
  replaces?: string
}

/** An input that the phone has accepted, on disk until its destination has it. Records are replaced, never changed. */
export interface OutboxRecord {
  version: 1
  accountId: string
  /** Empty for a conversation in the cloud. */
  deviceId: string
  /** Where the row lies, after the input was pointed at another session. */
  storageSessionId?: string
  item: OutboxItem
  uploads: readonly RetainedUpload[]
  state: OutboxState
  createdAt: number
  error?: string
  suspended?: boolean
  /** The user has taken the input back. */
  cancelRequested?: boolean
  /** Settled: only cleaning up is left. */
  cleanupOutcome?: 'accepted' | 'cancelled'
  historyConfirmed?: boolean
  retrySafe?: boolean
  /** What the computer was given; every later attempt gives it the same. */
  prepared?: QueuedTextMessage
  template?: Partial<QueuedTextMessage>
  enqueueStarted?: boolean
  sendAtMs?: number
  clearBoundaryMs?: number | null
  resourceRef?: { collectionId: string; kind: string; id: string }
  creation?: OutboxCreation
  draftHandoff?: ComposerDraftHandoff
  /** The stored objects may be gone, or lie on another computer: upload the retained copies again. */
  refreshUploads?: boolean
  uploadsRefreshedAt?: number
  failedUploadSlot?: number
  chat?: ChatDestination
}

export const DURABLE_OUTBOX_PREFIX = 'zephyn.mobile.outbox.v1.'

type OutboxPlace = Pick<OutboxRecord, 'accountId' | 'deviceId' | 'storageSessionId' | 'item'>
export const outboxStorageKey = ({ accountId, deviceId, storageSessionId, item }: OutboxPlace): string =>
  DURABLE_OUTBOX_PREFIX +
  [accountId, deviceId, storageSessionId ?? item.sessionId, item.clientId].map(encodeURIComponent).join('/')

/** A row of this account under this key, or null for one that nothing may be done with. */
export function readOutboxRecord(value: unknown, accountId: string, key: string): OutboxRecord | null {
  const row = asRecord(value)
  const item = asRecord(row?.item)
  if (!row || !item || row.version !== 1 || row.accountId !== accountId) return null
  const hasDestination =
    row.chat === undefined ? readName(row.deviceId) !== null : validChatDestination(row.deviceId, row.chat, item)
  if (!hasDestination || !readName(item.sessionId) || !readName(item.clientId)) return null
  if (row.resourceRef !== undefined) {
    const reference = asRecord(row.resourceRef)
    if (!['collectionId', 'kind', 'id'].every((name) => readName(reference?.[name]))) return null
  }
  if (row.storageSessionId !== undefined && !readName(row.storageSessionId)) return null
  if (!Array.isArray(row.uploads) || !Array.isArray(item.attachmentSlots)) return null
  if (row.historyConfirmed !== undefined && readFlag(row.historyConfirmed) === null) return null
  if (row.cleanupOutcome !== undefined && !readOneOf(row.cleanupOutcome, ['accepted', 'cancelled'])) return null
  if (!readOneOf(row.state, STATES) || readMoment(row.createdAt) === null) return null
  const record = row as unknown as OutboxRecord
  return outboxStorageKey(record) === key ? record : null
}

export const isDurableOutboxSettled = ({ cleanupOutcome }: OutboxRecord): boolean => cleanupOutcome !== undefined

/** The destination has the input, or nobody wants it any more. */
export const isDurableOutboxHandedOff = (record: OutboxRecord): boolean =>
  isDurableOutboxSettled(record) ||
  (record.state === 'host-owned' && (record.retrySafe === true || record.historyConfirmed === true))

/** Certain that no attempt has ever begun. */
export const isDurableOutboxUnsent = ({ enqueueStarted, prepared, sendAtMs }: OutboxRecord): boolean =>
  enqueueStarted === undefined ? !prepared && sendAtMs === undefined : !enqueueStarted

export const isDurableCreationDraft = (record: OutboxRecord): boolean =>
  record.suspended === true &&
  record.state === 'failed' &&
  (record.creation?.editReady === true || record.creation?.cancelled === true) &&
  !record.prepared &&
  !record.template &&
  !record.enqueueStarted &&
  record.sendAtMs === undefined &&
  !record.cancelRequested &&
  !isDurableOutboxSettled(record)

/** The record's item once the upload of a slot is through. */
export function withDurableUpload({ item }: OutboxRecord, slot: number, attachment: MobileAttachment): OutboxItem {
  const isOpen = (localId: string) => item.slotByLocalId[localId] !== slot
  return {
    ...item,
    attachmentSlots: item.attachmentSlots.with(slot, attachment),
    waitingIds: item.waitingIds.filter(isOpen),
    failedIds: item.failedIds.filter(isOpen),
  }
}
