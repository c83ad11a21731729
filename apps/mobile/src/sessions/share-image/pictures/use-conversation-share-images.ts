/*
 * Gives a component the messages with their pictures and the means to start and cancel that work.
 * `prepare` ends an earlier run, freezes the messages as they are and waits for the new run. A ref
 * names the run that counts, so a late result from an older one is dropped. Changing the session
 * or the messages, or unmounting, cancels too.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import type { ConversationShareMessage, ShareRichValues } from '../records/share-message'
import { type ImagePreparation, startImagePreparation } from './image-preparation'
import { loadShareImage, loadShareVideoCover, type ResolveShareMedia } from './load-share-image'
import type { ShareImagePlace } from './prepare-share-images'

interface ShareImagesOptions extends ShareImagePlace {
  /** What stands chosen in the rich blocks of an answer now. */
  snapshotRichValues?(message: ConversationShareMessage): ShareRichValues
}

/** The messages with their pictures, once `prepare` has been called. */
export function useConversationShareImages(
  messages: readonly ConversationShareMessage[],
  resolveMedia: ResolveShareMedia,
  options: ShareImagesOptions,
) {
  const [done, setDone] = useState<{ messages: ConversationShareMessage[]; revision: number } | null>(null)
  const current = useRef<ImagePreparation | null>(null)
  const revision = useRef(0)
  const latest = useRef({ messages, resolveMedia, options })
  // Renewed on each render, so `prepare` can stay the same function and still see the newest
  // values.
  latest.current = { messages, resolveMedia, options }

  const cancel = useCallback(() => {
    current.current?.cancel()
    current.current = null
    setDone(null)
  }, [])
  const prepare = useCallback(async () => {
    cancel()
    const { messages, resolveMedia, options } = latest.current
    const { snapshotRichValues, ...place } = options
    // The choices in rich blocks are taken now; what someone changes while pictures load doesn't
    // alter this share.
    const frozen = messages.map((message) =>
      message.kind === 'assistant' && snapshotRichValues
        ? { ...message, richValues: snapshotRichValues(message) }
        : message,
    )
    const load = { image: loadShareImage, video: loadShareVideoCover }
    const own = startImagePreparation(frozen, (url, kind, signal) => load[kind](url, resolveMedia, signal), place)
    current.current = own
    const prepared = await own.result
    // Another `prepare` or a `cancel` came in between, so this result must not be shown.
    if (current.current !== own) return []
    // The count goes on after a cancel, so each finished run has a number not used before.
    revision.current += 1
    setDone({ messages: prepared, revision: revision.current })
    return prepared
  }, [cancel])

  // Joined as JSON, so that a new array with the same ids cancels nothing, and ids such as `a`,
  // `b` can't be mistaken for `ab`.
  const wanted = JSON.stringify([options.sessionId, ...messages.map(({ clientId }) => clientId)])
  // biome-ignore lint/correctness/useExhaustiveDependencies: other messages end what was begun for these
  useEffect(() => cancel, [wanted, cancel])
  return { prepare, cancel, messages: done?.messages ?? NONE, revision: done?.revision ?? 0 }
}

/**
 * One shared array, so `messages` keeps its identity between renders while there is no result.
 */
const NONE: ConversationShareMessage[] = []
