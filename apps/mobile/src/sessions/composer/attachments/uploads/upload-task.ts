import type { Deferred } from '@/lib/deferred'
import type { AttachmentUploadCandidate, PendingAttachmentUpload } from './upload-candidate'

/** A source that can be uploaded as it lies there. */
export type PreparedSource = Omit<AttachmentUploadCandidate, 'resolve'>
export type UploadOutcome = 'uploaded' | 'failed' | 'discarded'
export type AccessToken = string | null | Promise<string | null>

export interface Preparation {
  source: Promise<PreparedSource>
}

export interface AttachmentUploadTask {
  readonly localId: string
  readonly candidate: AttachmentUploadCandidate
  state: 'waiting' | 'running' | 'failed'
  controller: AbortController
  /** Local files made for this task, with the candidate's own. */
  localUris: Set<string>
  preparation: Preparation | null
  resolvedSource: AttachmentUploadCandidate | null
  /** While a message takes the file over, nothing of the task is delivered or deleted. */
  handoff: Deferred<void> | null
  discarded: boolean
  claimed: boolean
  abandoned: boolean
  token: AccessToken
  onComplete?: (outcome: UploadOutcome) => void
}

let count = 0

export function createUploadTask(
  candidate: AttachmentUploadCandidate,
  token: AccessToken,
  onComplete?: (outcome: UploadOutcome) => void,
): AttachmentUploadTask {
  count += 1
  return {
    localId: `upload-${Date.now().toString(36)}-${count}`,
    candidate,
    state: 'waiting',
    controller: new AbortController(),
    localUris: new Set(candidate.uri ? [candidate.uri] : []),
    preparation: null,
    resolvedSource: null,
    handoff: null,
    discarded: false,
    claimed: false,
    abandoned: false,
    token,
    onComplete,
  }
}

export async function handoffEnded(task: AttachmentUploadTask): Promise<void> {
  while (task.handoff) await task.handoff.promise
}

export function pendingUploadOf({
  localId,
  candidate,
  resolvedSource,
  state,
}: AttachmentUploadTask): PendingAttachmentUpload {
  const { kind, name, size, sourceId } = candidate
  return {
    localId,
    kind,
    previewUri: resolvedSource?.uri ?? candidate.uri,
    name,
    size,
    ...(sourceId !== undefined && { sourceId }),
    ...(state === 'failed' && { failed: true }),
  }
}

/** Deletes the task's temporary files. With `keep`, the candidate's own stays for another try. */
export async function cleanupTaskLocalUris(task: AttachmentUploadTask, keep: boolean): Promise<void> {
  await handoffEnded(task)
  const { candidate } = task
  if (keep) task.preparation = null
  else if (!task.abandoned) {
    task.abandoned = true
    callQuietly(candidate.onAbandoned)
  }
  if (!candidate.cleanupLocalUris) return
  task.resolvedSource = null
  const gone = [...task.localUris].filter((uri) => !keep || uri !== candidate.uri)
  task.localUris = new Set(keep && candidate.uri ? [candidate.uri] : [])
  try {
    await candidate.cleanupLocalUris(gone)
  } catch {
    // The system empties the folder of temporary files sooner or later.
  }
}

export function callQuietly(callback: (() => void) | undefined): void {
  try {
    callback?.()
  } catch {
    // The upload is decided; whoever hears of it cannot change that.
  }
}
