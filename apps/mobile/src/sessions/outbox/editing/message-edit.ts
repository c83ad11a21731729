/*
 * Carries an edit of a sent message from the rewind to the composer. The rewind is committed with
 * retries, known errors get their text, and the old attachments and drafts become composer content
 * again. What the computer says about a rewind arrives as an unknown value and goes through
 * readRewindPreview, both for the short hint and for the full preview state. The kind of that
 * state then decides whether a commit is possible and whether files may be restored. Only the
 * takenBack object carries knowledge from one commit call to the next.
 */
import type { MessageRow } from 'tamber-shared/records'
import { isInFlightDeviceLinkError } from '@/device-link/client/device-link-error'
import { i18n } from '@/i18n/i18n'
import { extractRemoteFileExt } from '@/labels/remote-file-names'
import { sleep as wait } from '@/lib/clock'
import { errorCode } from '@/lib/coded-error'
import { asRecord, readFitting, readNumber, readText } from '@/lib/read-record'
import { formatRemoteError } from '@/lib/remote-error'
import type { ComposerDocument } from '../../composer/document/composer-document'
import {
  composerDocumentHasContent,
  composerDocumentsEqual,
  normalizeComposerDocument,
} from '../../composer/document/composer-document'
import type { ChatQuote } from '../../composer/quotes/chat-quotes'
import { isExplicitRemoteNotFoundError } from '../../new-session/remote-not-found'
import type { MessageAttachment } from '../../presentation/messages/message-payload'
import { buildMobileRemoteFileAttachment, type MobileAttachment } from '../attachments/attachment-record'
import { isPassingDeliveryError } from '../delivery/delivery-errors'

/**
 * The attempts count retries after the first try: at most 21 calls with 20 waits of 750 ms, so 15
 * seconds of waiting besides the calls themselves.
 */
export const MESSAGE_EDIT_RUNNING_RETRY = { attempts: 20, delayMs: 750 } as const

/**
 * The code may be a property of the error or stand only inside its formatted text, so both are
 * searched.
 */
const isRemoteCode = (error: unknown, code: string) =>
  errorCode(error) === code || formatRemoteError(error).includes(code)

export interface RewindCommitOptions {
  requireLatestUser: true
  allowFileRestore?: false
}

/**
 * Takes the conversation back to before the edited message. The agent may need a moment to stop, and the computer one to
 * come back. Null when it had done so already and only its answer was lost.
 */
export async function commitMessageEditRewind<Answer>(options: {
  rewindCommit: (options: RewindCommitOptions) => Promise<Answer>
  requestStop?: () => unknown
  allowFileRestore?: boolean
  /** Kept with the edit: a later try has to know it too. */
  takenBack?: { isPossible: boolean }
  /**
   * Asked before and after each wait. Once it is false, the last error is thrown instead of trying
   * again.
   */
  stillCurrent?: () => boolean
  attempts?: number
  delayMs?: number
  sleep?: (ms: number) => Promise<void>
}): Promise<Answer | null> {
  const { rewindCommit, requestStop, stillCurrent = () => true, sleep = wait } = options
  const { takenBack = { isPossible: false } } = options
  const { attempts = MESSAGE_EDIT_RUNNING_RETRY.attempts, delayMs = MESSAGE_EDIT_RUNNING_RETRY.delayMs } = options
  // Only an explicit false is sent along; true and undefined both leave the field out.
  const commit: RewindCommitOptions = {
    requireLatestUser: true,
    ...(options.allowFileRestore === false && { allowFileRestore: false as const }),
  }
  let hasAskedToStop = false
  for (let retries = 0; ; retries++) {
    try {
      return await rewindCommit(commit)
    } catch (error) {
      // This has to come before the flag is updated. Not found means success only if an earlier
      // try may have reached the computer: try 1 loses its answer, try 2 no longer finds the
      // message, and the result is null. Without such an earlier try the same error goes on to the
      // checks below.
      if (takenBack.isPossible && isExplicitRemoteNotFoundError(error)) return null
      const isRunning = isRemoteCode(error, 'SESSION_RUNNING')
      // A running session is a clear refusal, so it does not count as a rewind that may have
      // happened. Once true the flag stays true, and it is written into the caller's object, where
      // a later call finds it.
      takenBack.isPossible ||= !isRunning && isInFlightDeviceLinkError(error)
      const isPassing = isRunning || isPassingDeliveryError(error)
      if (!isPassing || retries >= attempts || !stillCurrent()) throw error
      // The stop is requested once per call, however many tries still find the session running. If
      // the request itself throws, that error ends the commit.
      if (isRunning && !hasAskedToStop) await requestStop?.()
      hasAskedToStop ||= isRunning
      await sleep(delayMs)
      if (!stillCurrent()) throw error
    }
  }
}

const EDIT_ERRORS = [
  ['SESSION_RUNNING', 'stopTimeout'],
  ['REWIND_TARGET_NOT_LATEST', 'notLast'],
  ['EDIT_NOT_LAST_MESSAGE', 'notLast'],
  ['NO_PRIOR_ASSISTANT', 'noPriorAssistant'],
] as const

/**
 * Null means that the error is none of the known ones, and the caller has to find its own words.
 */
export function messageEditErrorText(error: unknown): string | null {
  const known = EDIT_ERRORS.find(([code]) => isRemoteCode(error, code))
  return known ? i18n.t(`session.messageEdit.${known[1]}`) : null
}

/** What the edited message brought along, for the composer. */
export function buildMessageEditAttachments(
  attachments: readonly MessageAttachment[],
  idPrefix: string,
): MobileAttachment[] {
  // An attachment that cannot be rebuilt yields an empty list and drops out. The ids keep the
  // original positions, so if the second of three is dropped, the others end in :0 and :2.
  return attachments.flatMap((attachment, at): MobileAttachment[] => {
    const id = `${idPrefix}:${at}`
    const { kind, name, path, uri, sha256 } = attachment
    if (kind !== 'image') {
      const file = path ? buildMobileRemoteFileAttachment(path, { id }) : null
      return file ? [{ ...file, ...(name && { name }) }] : []
    }
    if (!uri) return []
    const mimeType = attachment.mimeType || 'image/png'
    // The extension comes from the name, then from the MIME type, and is .png when neither gives
    // one.
    const ext = extractRemoteFileExt(name) || IMAGE_EXTENSIONS[mimeType] || '.png'
    // Matches only data URIs with base64 directly after the type; any other URI is kept as path
    // and url. An empty payload still matches, which is why the result is compared with undefined
    // below and not tested for truth.
    const base64 = /^data:[^;,]*;base64,([\s\S]*)$/.exec(uri)?.[1]
    const source =
      base64 === undefined ? { path: uri, url: uri } : { path: `clipboard://message-edit-${at + 1}`, base64 }
    const image = { id, name, originalName: name, ext, size: 0, category: 'image', mimeType } as const
    return [{ ...image, ...source, ...(sha256 && { sha256 }) }]
  })
}
const IMAGE_EXTENSIONS: Record<string, string> = { 'image/jpeg': '.jpg', 'image/gif': '.gif', 'image/webp': '.webp' }

/** After an edit: its text first, then whatever else was written in the composer. */
export function mergeMessageEditDraft(drafts: {
  stored?: ComposerDocument | null
  stash?: ComposerDocument | null
  replacement?: ComposerDocument | null
}): ComposerDocument {
  const { stored, stash, replacement } = drafts
  // When the stored draft equals the stash, it is left out, or the same text would appear twice.
  const isStash = stored && stash && composerDocumentsEqual(stored, stash)
  const written = [replacement, isStash ? null : stored, stash].filter(
    (document) => document && composerDocumentHasContent(document),
  )
  // A blank line is put before each document but the first. Empty documents were filtered out
  // before, so they leave no stray gaps.
  const nodes = written.flatMap((document, at) => [
    ...(at > 0 ? [{ type: 'text', text: '\n\n' }] : []),
    ...(document?.nodes ?? []),
  ])
  return normalizeComposerDocument({ version: 1, nodes })
}

interface RewindPreview {
  canRewind: boolean
  conversationOnly: boolean
  gitSafetyDisabled: boolean
  error: string | null
  filesChanged: string[]
  insertions: number
  deletions: number
}

/**
 * Only canRewind is required; without a boolean there the whole answer counts as unreadable. The
 * two other flags are true only for a literal true, and missing counts become 0.
 */
function readRewindPreview(value: unknown): RewindPreview | null {
  const preview = asRecord(value)
  if (typeof preview?.canRewind !== 'boolean') return null
  return {
    canRewind: preview.canRewind,
    conversationOnly: preview.conversationOnly === true,
    gitSafetyDisabled: preview.gitSafetyDisabled === true,
    error: readText(preview.error),
    filesChanged: readFitting(preview.filesChanged, readText),
    insertions: readNumber(preview.insertions) ?? 0,
    deletions: readNumber(preview.deletions) ?? 0,
  }
}

export type MessageEditRollbackHint = { kind: 'files'; count: number } | { kind: 'conversation-only' }

/**
 * Changed files win over the conversation-only flag: with three files the hint is files with count
 * 3, whatever the flag says. An unreadable answer, or one that cannot be rewound, gives no hint.
 */
export function messageEditRollbackHint(value: unknown): MessageEditRollbackHint | undefined {
  const preview = readRewindPreview(value)
  if (!preview?.canRewind) return undefined
  const count = preview.filesChanged.length
  if (count > 0) return { kind: 'files', count }
  return preview.conversationOnly ? { kind: 'conversation-only' } : undefined
}

export interface RewindDraft {
  clientId: NonNullable<MessageRow['clientId']>
  draftText: string
  draftQuotes: readonly ChatQuote[]
  draftOrderedBody?: string
  draftDocument?: ComposerDocument
}
export type RewindPreviewState = RewindDraft &
  (
    | { kind: 'error'; errorText: string }
    | { kind: 'default'; filesChanged: string[]; insertions: number; deletions: number }
    | { kind: 'empty'; note?: string }
  )

export function buildRewindPreviewState(
  clientId: string,
  draftText: string,
  value: unknown,
  draftQuotes: readonly ChatQuote[] = [],
  draftOrderedBody?: string,
  draftDocument?: ComposerDocument,
): RewindPreviewState {
  const draft: RewindDraft = {
    clientId,
    draftText,
    draftQuotes,
    ...(draftOrderedBody !== undefined && { draftOrderedBody }),
    ...(draftDocument && { draftDocument }),
  }
  const preview = readRewindPreview(value)
  // An unreadable answer is the only way to the error kind. A readable refusal ends as empty with
  // a note, and that still allows a commit.
  if (!preview) return { ...draft, kind: 'error', errorText: i18n.t('interaction.rewind.readError') }
  const { canRewind, filesChanged, insertions, deletions, conversationOnly, gitSafetyDisabled } = preview
  if (canRewind && filesChanged.length > 0) return { ...draft, kind: 'default', filesChanged, insertions, deletions }
  // The computer's own reason goes first; an empty one falls back to the general note as well.
  if (!canRewind) return { ...draft, kind: 'empty', note: preview.error || i18n.t('interaction.rewind.noFilesNote') }
  if (!conversationOnly) return { ...draft, kind: 'empty' }
  const note = i18n.t(`interaction.rewind.${gitSafetyDisabled ? 'gitSafetyDisabledNote' : 'conversationOnlyNote'}`)
  return { ...draft, kind: 'empty', note }
}

export const isCommitReadyRewindState = ({ kind }: { kind: string }): boolean => kind === 'default' || kind === 'empty'
/**
 * With kind empty the commit must leave files alone. Undefined for the other kinds adds no
 * restriction.
 */
export const rewindCommitBindOpts = ({ kind }: { kind: string }): { allowFileRestore: false } | undefined =>
  kind === 'empty' ? { allowFileRestore: false } : undefined
