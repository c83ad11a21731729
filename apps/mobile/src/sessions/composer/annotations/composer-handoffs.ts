/*
 * Holds annotation submissions and attachments in memory, by scope, until the composer of that
 * scope drains them. Both queues come from one factory and live at module level, so screens with
 * no common parent can pass work through them. Queued annotations are drained as a batch and
 * submitted in sequence, and one that fails goes back into the same queue for a later call.
 */
import type { AnnotationStroke } from '@/files/lightbox/annotation-strokes'
import type { MobileAttachment } from '../../outbox/attachments/attachment-record'

/** Marks that were drawn on another screen, for the composer of a task. */
export interface ComposerAnnotationSubmission {
  displayUri: string
  strokes: AnnotationStroke[]
  mimeType: string
  naturalWidth?: number
  naturalHeight?: number
  retryCount?: number
}

const MOST_TRIES = 2

function createScopedQueue<Item>(isSame: (a: Item, b: Item) => boolean = () => false) {
  const queued = new Map<string, Item[]>()
  return {
    add(scopeId: string, item: Item): void {
      const scope = scopeId.trim()
      const items = queued.get(scope) ?? []
      // A blank scope queues nothing, and an item that counts as the same as a queued one is
      // dropped.
      if (scope && !items.some((other) => isSame(other, item))) queued.set(scope, [...items, item])
    },
    drain(scopeId: string): Item[] {
      const scope = scopeId.trim()
      const items = queued.get(scope) ?? []
      queued.delete(scope)
      return items
    },
  }
}

const submissions = createScopedQueue<ComposerAnnotationSubmission>()
const attachments = createScopedQueue<MobileAttachment>((a, b) => a.id === b.id)

export const queueComposerAnnotationSubmission = submissions.add
export const drainComposerAnnotationSubmissions = submissions.drain
export const queueComposerAttachment = attachments.add
export const drainComposerAttachments = attachments.drain

/** One after the other; what fails waits for the next time, once. */
export async function submitQueuedAnnotations(
  scopeId: string,
  submit: (submission: ComposerAnnotationSubmission) => Promise<void>,
): Promise<void> {
  for (const submission of drainComposerAnnotationSubmissions(scopeId)) {
    try {
      await submit(submission)
    } catch {
      // A first failure gives 1, which is below 2, so the submission is queued again; a second
      // gives 2 and it is dropped without an error.
      const retryCount = (submission.retryCount ?? 0) + 1
      if (retryCount < MOST_TRIES) queueComposerAnnotationSubmission(scopeId, { ...submission, retryCount })
    }
  }
}
