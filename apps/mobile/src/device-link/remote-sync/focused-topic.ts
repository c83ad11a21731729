/*
 * Subscribes to one topic under a key of its own, with retries, and hands back the function that
 * ends it. Its flags settle the race between the two: a release during the request unsubscribes at
 * once and again when the request has ended, as it may have taken effect after the first.
 */
import { withTransientRemoteRetry } from '../provider/transient-retry'

type TopicCall = (owner: string, deviceId: string, topics: string[]) => Promise<unknown>

interface FocusedTopic {
  deviceId: string
  owner: string
  topic: string
  subscribe: TopicCall
  unsubscribe: TopicCall
}

let focuses = 0

/** Follows a topic while a screen is in front. The result ends it, also when the subscription is still under way. */
export function startFocusedTopicSubscription({ deviceId, owner, subscribe, topic, unsubscribe }: FocusedTopic) {
  focuses += 1
  // The running number keeps two screens on one topic apart: owner `o` gets `o:focus:1`, then
  // `o:focus:2`.
  const key = `${owner}:focus:${focuses.toString(36)}`
  const topics = [topic]
  let subscribed = false
  let released = false
  let ended = false
  const end = () => void unsubscribe(key, deviceId, topics).catch(() => undefined)
  withTransientRemoteRetry(async () => {
    // A retry that comes due after the release sends nothing.
    if (!released) await subscribe(key, deviceId, topics)
  })
    .then(
      () => {
        subscribed = true
      },
      () => undefined,
    )
    .then(() => {
      if (!released || ended) return
      ended = true
      end()
    })
  return () => {
    if (released) return
    released = true
    ended = subscribed
    end()
  }
}
