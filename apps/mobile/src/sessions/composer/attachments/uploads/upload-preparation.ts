/*
 * Turns a task's candidate into a source that is ready to upload, by resolving, preprocessing and
 * measuring it. The promise is stored on the task, so the queue's run and a claim share one result
 * until `preparation` is cleared. Files that appear on the way are noted in `localUris`, from
 * which the task's cleanup deletes them.
 */
import { i18n } from '@/i18n/i18n'
import type { Clock } from '@/lib/clock'
import { WordedError } from '@/lib/coded-error'
import { createDeferred } from '@/lib/deferred'
import type { ImageUpload } from '../../../outbox/attachments/image-preprocessing'
import type { AttachmentUploadCandidate } from './upload-candidate'
import type { AttachmentUploadTask, PreparedSource } from './upload-task'

/**
 * Three minutes in milliseconds for all steps together. A claim can start a preparation outside a
 * run, where the queue's own timer does not apply.
 */
export const PREPARATION_LIMIT_MS = 180_000

export interface PreparationSteps {
  preprocess(image: ImageUpload): Promise<Pick<ImageUpload, 'uri' | 'name' | 'mimeType' | 'size'>>
  statSize(uri: string): Promise<number>
  /** Throws for a size that cannot be sent. */
  assertSize(size: number, candidate: AttachmentUploadCandidate): void
  clock: Clock
  onResolved(task: AttachmentUploadTask): void
}

/** Loads, converts and measures what the task is about; once in each run, whoever asks. */
export function prepareTaskSource(task: AttachmentUploadTask, steps: PreparationSteps): Promise<PreparedSource> {
  if (task.preparation) return task.preparation.source
  const { candidate } = task
  const timeout = createDeferred<never>()
  let isExpired = false
  const timer = steps.clock.setTimeout(() => {
    isExpired = true
    timeout.reject(new WordedError(i18n.t('composer.upload.timeout')))
  }, PREPARATION_LIMIT_MS)
  // A retry replaces or clears `task.preparation`, which makes results of the earlier preparation
  // unwanted. A discarded task still counts as wanted while a handoff is open.
  const isWanted = () => !isExpired && task.preparation === preparation && !(task.discarded && !task.handoff)

  /** A file that arrives when nobody waits for it any more is deleted. */
  function step<Value>(work: Promise<Value>, fileOf: (value: Value) => string | undefined): Promise<Value> {
    const checked = work.then(async (value) => {
      if (isWanted()) return value
      const file = fileOf(value)
      // The candidate's own file is spared, because the task's cleanup decides about that one.
      if (file && file !== candidate.uri) await candidate.cleanupLocalUris?.([file])
      throw new WordedError(i18n.t('composer.upload.cancelled'))
    })
    return Promise.race([checked, timeout.promise])
  }
  const uriOf = ({ uri }: { uri?: string }) => uri

  async function prepare(): Promise<PreparedSource> {
    const { resolve, ...own } = candidate
    const source = resolve ? { ...own, ...(await step(resolve(task.controller.signal), uriOf)) } : own
    task.resolvedSource = source
    // Noted before the later steps, so that the file is cleaned up even if preprocessing or the
    // size check fails.
    if (source.uri) task.localUris.add(source.uri)
    if (source.uri !== candidate.uri) steps.onResolved(task)
    const { uri, name, mimeType, width, height } = source
    const image = { uri, name, mimeType, size: source.size, width, height }
    const isProcessed = source.kind === 'image' && !source.skipPreprocess
    const result = isProcessed ? await step(steps.preprocess(image), uriOf) : image
    task.localUris.add(result.uri)
    // A size of 0 means unknown: with 0 from the picker and 2048 from `statSize`, 2048 is checked
    // and passed on.
    const size = result.size > 0 ? result.size : await step(steps.statSize(result.uri), () => undefined)
    steps.assertSize(size, candidate)
    return { ...source, uri: result.uri, name: result.name, mimeType: result.mimeType, size, skipPreprocess: true }
  }
  const preparation = { source: timeout.promise as Promise<PreparedSource> }
  // Set before `prepare()` starts, since `isWanted` compares against it.
  task.preparation = preparation
  preparation.source = prepare().finally(() => steps.clock.clearTimeout(timer))
  // Whoever waits gets the failure; nobody may be waiting.
  preparation.source.catch(() => undefined)
  timeout.promise.catch(() => undefined)
  return preparation.source
}
