/*
 * Keeps a composer's uploads as a list of tasks and runs at most three at once. A task waits, then
 * runs through `attempt`, which gets the token, prepares the source, uploads it and offers the
 * record to `onUploaded`. It then leaves the list, or stays as failed until it is retried, removed
 * or taken over. A claim lends a task to a message: its row leaves the pending list, and a run
 * that reaches its result holds it back until the claim's `end` is called. When a run ends, it
 * starts the next waiting task.
 */
import { i18n } from '@/i18n/i18n'
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { WordedError } from '@/lib/coded-error'
import { createDeferred } from '@/lib/deferred'
import type { UploadDescription } from '../../../outbox/attachments/attachment-objects'
import { AttachmentTooLargeError, type MobileAttachment } from '../../../outbox/attachments/attachment-record'
import type { ClaimedUpload } from '../../../outbox/records/outbox-item'
import type { AttachmentUploadCandidate, PendingAttachmentUpload } from './upload-candidate'
import { type PreparationSteps, prepareTaskSource } from './upload-preparation'
import {
  type AccessToken,
  type AttachmentUploadTask,
  callQuietly,
  cleanupTaskLocalUris,
  createUploadTask,
  handoffEnded,
  type PreparedSource,
  pendingUploadOf,
  type UploadOutcome,
} from './upload-task'

/**
 * Three minutes in milliseconds. It covers the token and preparation together, then starts afresh
 * for the delivery; it does not run during the transfer itself.
 */
const RUN_LIMIT_MS = 180_000
const UPLOADS_AT_ONCE = 3

export interface UploadedFile {
  record: MobileAttachment
  /** The candidate as it turned out to be. */
  source: AttachmentUploadCandidate
  preparedUri: string
  localId: string
  localUris: string[]
  isCurrent: () => boolean
}

export interface AttachmentUploadQueueOptions extends Omit<PreparationSteps, 'onResolved' | 'clock'> {
  upload(
    description: UploadDescription,
    uri: string,
    options: { token: string; signal: AbortSignal; deviceId?: string; sharedTaskId?: string },
  ): Promise<MobileAttachment>
  discard(record: MobileAttachment, token: string): void
  /**
   * Readies the composer for the attachment and returns the step that puts it there, or null when it is not wanted. That
   * step and the end of the pending row happen at once: the tray never shows a picture twice, nor one that is deleted.
   */
  onUploaded(file: UploadedFile): Promise<(() => void) | null>
  onFailed(error: unknown, localId: string, candidate: AttachmentUploadCandidate): void
  onPendingChange(pending: PendingAttachmentUpload[]): void
  clock?: Clock
}

/** An upload that a message takes over before it is through. */
export interface TaskClaim extends ClaimedUpload {
  /** The attachment whose place the file takes. */
  replacesAttachmentId?: string
  prepare(): Promise<PreparedSource>
  /** `taken`: the message has the file, and the composer's own upload ends. */
  end(taken: boolean): void
}

const cancelled = () => new WordedError(i18n.t('composer.upload.cancelled'))

/** Uploads what the user adds, right away and a few at a time. */
export function createAttachmentUploadQueue(options: AttachmentUploadQueueOptions) {
  const { clock = systemClock } = options
  let tasks: AttachmentUploadTask[] = []
  // Claimed tasks are hidden here, so `retry`, `remove` and `discardAll` cannot touch them while a
  // message holds them.
  const open = () => tasks.filter(({ discarded, claimed }) => !discarded && !claimed)
  const notifyPending = () => options.onPendingChange(open().map(pendingUploadOf))
  const steps: PreparationSteps = {
    ...options,
    clock,
    // The resolved source can bring a new preview address, so the rows are sent out again.
    onResolved: (task) => {
      if (!task.discarded) notifyPending()
    },
  }
  const prepare = (task: AttachmentUploadTask) => prepareTaskSource(task, steps)
  const forget = (task: AttachmentUploadTask) => {
    tasks = tasks.filter((other) => other !== task)
  }

  function startNext(): void {
    // Discarded and claimed tasks count as long as they run, since their work still uses a slot.
    // With five new tasks, `free` is 3 and three start; when one ends, 3 - 2 gives 1 and the
    // fourth starts.
    const free = UPLOADS_AT_ONCE - tasks.filter(({ state }) => state === 'running').length
    for (const task of tasks.filter(({ state, discarded }) => state === 'waiting' && !discarded).slice(0, free)) {
      // Set before the run begins, so that another `startNext` in the meantime neither picks the
      // task again nor miscounts the slots.
      task.state = 'running'
      void runTask(task)
    }
  }

  async function runTask(task: AttachmentUploadTask): Promise<void> {
    // The caller first ends its own step: it may still add to the batch.
    await null
    const outcome = await attempt(task)
    // The task is still `running` here, so it keeps its slot until the claim ends, and `discarded`
    // then tells whether the message took the file.
    await handoffEnded(task)
    if (outcome === 'failed' && !task.discarded) {
      // A failed task stays in the list for `retry`; the cleanup keeps the candidate's own file
      // and drops the preparation.
      task.state = 'failed'
      void cleanupTaskLocalUris(task, true)
    } else {
      forget(task)
      if (outcome !== 'uploaded') void cleanupTaskLocalUris(task, false)
    }
    // A task can be discarded after its attempt has already failed; the caller then hears
    // `discarded`, because no failed row remains.
    task.onComplete?.(task.discarded && outcome === 'failed' ? 'discarded' : outcome)
    notifyPending()
    startNext()
  }

  async function attempt(task: AttachmentUploadTask): Promise<UploadOutcome> {
    const { candidate, controller, localId } = task
    const { signal } = controller
    // Rejects on abort. Racing against it ends a step at once, even one that does not react to the
    // signal.
    const ended = createDeferred<never>()
    // The abort can come while nothing races against this promise, for instance during a handoff;
    // without the handler that would be an unhandled rejection.
    ended.promise.catch(() => undefined)
    let isTimeout = false
    let timer: Timer | null = null
    const restartTimer = () => {
      clock.clearTimeout(timer)
      timer = clock.setTimeout(() => {
        isTimeout = true
        controller.abort()
      }, RUN_LIMIT_MS)
    }
    const onAbort = () => ended.reject(isTimeout ? new WordedError(i18n.t('composer.upload.timeout')) : cancelled())
    // A task can be discarded in the short wait before its attempt. An abort that has already
    // happened fires no event, so it is handled directly.
    if (signal.aborted) onAbort()
    else signal.addEventListener('abort', onAbort, { once: true })
    let token: string | null = null
    let record: MobileAttachment | null = null
    const discard = (uploaded: MobileAttachment) => options.discard(uploaded, token as string)
    try {
      restartTimer()
      token = await Promise.race([task.token, ended.promise])
      if (!token)
        throw new WordedError(
          i18n.t(`composer.upload.${candidate.kind === 'image' ? 'sessionExpiredImage' : 'sessionExpiredFile'}`),
        )
      const prepared = await Promise.race([prepare(task), ended.promise])
      if (task.discarded) return 'discarded'
      // A slow transfer must not count as a timeout. The abort signal still ends it when the task
      // is discarded.
      clock.clearTimeout(timer)
      const { deviceId, sharedTaskId } = prepared
      const { name, size, mimeType } = prepared
      const upload = options.upload({ name, size, ...(mimeType && { mimeType }) }, prepared.uri, {
        token,
        signal,
        ...(deviceId && { deviceId }),
        ...(sharedTaskId && { sharedTaskId }),
      })
      // The object of an upload that was given up arrives all the same.
      upload.then((late) => signal.aborted && discard(late)).catch(() => undefined)
      record = await Promise.race([upload, ended.promise])
      restartTimer()
      await handoffEnded(task)
      const isCurrent = () => !task.discarded && !signal.aborted
      const { uri: preparedUri } = prepared
      const source = task.resolvedSource ?? candidate
      // The receiver gets a copy of the list of local files: after `uploaded` the queue does not
      // clean them up itself.
      const uploaded = { record, source, preparedUri, localId, localUris: [...task.localUris], isCurrent }
      const accept = isCurrent() ? await Promise.race([options.onUploaded(uploaded), ended.promise]) : null
      await handoffEnded(task)
      // The handoff may have ended with the message taking the file, or `onUploaded` may have
      // returned null. Either way the stored object has no place in the composer and is discarded.
      if (!accept || !isCurrent()) {
        discard(record)
        return 'discarded'
      }
      // No `await` may come between these three calls, or the tray could be drawn with both the
      // row and the attachment, or with neither.
      forget(task)
      accept()
      notifyPending()
      callQuietly(candidate.onConsumed)
      return 'uploaded'
    } catch (error) {
      // A record exists once the upload is through, so a failure after that would leave its object
      // behind in the storage.
      if (record) discard(record)
      await handoffEnded(task)
      // Checked after the handoff, so that an upload the user removed or a message took over
      // reports no error.
      if (task.discarded) return 'discarded'
      options.onFailed(error, localId, candidate)
      // Another try would not make the file smaller, so the task is dropped after the error is
      // reported instead of staying as a failed row.
      return error instanceof AttachmentTooLargeError ? 'discarded' : 'failed'
    } finally {
      clock.clearTimeout(timer)
      signal.removeEventListener('abort', onAbort)
    }
  }

  function discardTask(task: AttachmentUploadTask): void {
    task.discarded = true
    task.controller.abort()
    // A run that is under way ends by itself and cleans up.
    if (task.state === 'running') return
    forget(task)
    void cleanupTaskLocalUris(task, false)
    task.onComplete?.('discarded')
  }
  const find = (localId: string) => open().find((task) => task.localId === localId)

  function claimTask(task: AttachmentUploadTask): TaskClaim {
    const { localId, kind, previewUri, name, failed } = pendingUploadOf(task)
    const { replacesAttachmentId } = task.candidate
    const handoff = createDeferred<void>()
    task.claimed = true
    task.handoff = handoff
    // The old controller may have been aborted, by a timeout for example, and `prepare` passes its
    // signal to `resolve`.
    if (failed) task.controller = new AbortController()
    return {
      ...{ localId, kind, previewUri, name, failed },
      ...(replacesAttachmentId && { replacesAttachmentId }),
      prepare: () => prepare(task),
      end(taken) {
        // Makes a second call of `end` harmless: the handoff is then null, or belongs to a later
        // claim.
        if (task.handoff !== handoff) return
        task.handoff = null
        task.claimed = false
        // Must come before `resolve`: a run waiting in `handoffEnded` reads `discarded` as soon as
        // it goes on, and would otherwise deliver a file that the message already has.
        if (taken) discardTask(task)
        handoff.resolve()
        notifyPending()
        startNext()
      },
    }
  }

  return {
    enqueue(
      candidates: readonly AttachmentUploadCandidate[],
      { token, onComplete }: { token: AccessToken; onComplete?: (outcome: UploadOutcome) => void },
    ): void {
      tasks = [...tasks, ...candidates.map((candidate) => createUploadTask(candidate, token, onComplete))]
      notifyPending()
      startNext()
    },
    pendingCount: () => open().length,
    /** With a new token: the one of the first try may have run out. */
    retry(localId: string, token: AccessToken): void {
      const task = find(localId)
      if (task?.state !== 'failed') return
      // An aborted controller cannot be used again, and clearing `preparation` makes the next run
      // load the source anew. The task keeps its place in the list.
      Object.assign(task, { state: 'waiting', token, controller: new AbortController(), preparation: null })
      notifyPending()
      startNext()
    },
    remove(localId: string): void {
      const task = find(localId)
      if (!task) return
      discardTask(task)
      notifyPending()
      startNext()
    },
    discardAll(): void {
      // `open()` returns a new array, so tasks can be forgotten while the loop runs.
      for (const task of open()) discardTask(task)
      notifyPending()
    },
    /** All that is on its way goes with a message; the rows leave the tray. */
    claimAll(): TaskClaim[] {
      // Each claim needs its `end` call: until then a running task keeps its slot and its row
      // stays hidden.
      const claims = open().map(claimTask)
      notifyPending()
      return claims
    },
  }
}
