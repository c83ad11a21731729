/*
 * Puts a time limit and a way to cancel around the loading of pictures. Both abort the same
 * controller, but a flag tells them apart: running out of time keeps what has arrived, cancelling
 * throws it away. In either case loads that are still open are rejected at once, so the result
 * doesn't hang on a loader that ignores its signal.
 */
import { type Clock, systemClock } from '@/lib/clock'
import type { ConversationShareMessage, ShareLoadedImage } from '../records/share-message'
import { prepareConversationShareImages, type ShareImagePlace } from './prepare-share-images'

const MOST_MS = 20_000

/** The operation's outcome, unless somebody gives up first. */
export function readWithShareImageCancellation<Result>(
  operation: () => Promise<Result>,
  signal: AbortSignal,
): Promise<Result> {
  return new Promise((resolve, reject) => {
    const cancel = () => reject(new Error('conversation share image cancelled'))
    // A signal that has already aborted sends no further event, so it is checked first; the
    // operation isn't even started then.
    if (signal.aborted) return cancel()
    signal.addEventListener('abort', cancel, { once: true })
    // After an abort the operation may still finish, but its outcome no longer changes the settled
    // promise. The listener is removed because one signal serves many loads.
    operation()
      .then(resolve, reject)
      .finally(() => signal.removeEventListener('abort', cancel))
  })
}

type Load = (url: string, kind: 'image' | 'video', signal: AbortSignal) => Promise<ShareLoadedImage | null>

export interface ImagePreparation {
  /** Empty when it was cancelled. */
  result: Promise<ConversationShareMessage[]>
  cancel(): void
}

/** Loads the pictures of some messages. After a while it goes on with those that are there. */
export function startImagePreparation(
  messages: readonly ConversationShareMessage[],
  load: Load,
  place: ShareImagePlace,
  clock: Clock = systemClock,
): ImagePreparation {
  const loading = new AbortController()
  let isCancelled = false
  // The abort rejects open loads and those begun later, so the rest of the queue runs through
  // quickly as pictures that failed.
  const timer = clock.setTimeout(() => loading.abort(), MOST_MS)
  const loadInTime = (url: string, kind: 'image' | 'video' = 'image') =>
    readWithShareImageCancellation(() => load(url, kind, loading.signal), loading.signal)
  // If the preparation itself fails, the messages go on without new pictures. The flag is looked
  // at after that, so a cancelled run gives an empty list even then.
  return {
    result: prepareConversationShareImages(messages, loadInTime, place, () => !isCancelled)
      .catch(() => [...messages])
      .then((prepared) => (isCancelled ? [] : prepared))
      .finally(() => clock.clearTimeout(timer)),
    cancel() {
      // Set before the abort, so that the work woken by it already finds itself inactive and
      // stops.
      isCancelled = true
      loading.abort()
    },
  }
}
