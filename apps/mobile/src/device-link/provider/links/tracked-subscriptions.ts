import { SingleFlight } from '@/lib/single-flight'

/** Sends on their way, by the client they go through: two screens that want the same thing cause one request. */
const confirmations = new WeakMap<object, SingleFlight<string, boolean>>()
const releases = new WeakMap<object, SingleFlight<string, void>>()

export interface SubscriptionShare {
  scope: object
  deviceId: string
}

function flightsOf<Result>(
  book: WeakMap<object, SingleFlight<string, Result>>,
  scope: object,
): SingleFlight<string, Result> {
  const flights = book.get(scope) ?? new SingleFlight<string, Result>()
  book.set(scope, flights)
  return flights
}

/**
 * Asks for the missing topics until a confirmation holds: one that was overtaken by a reconnect, a trip to the
 * background or an invalidation is not trusted and asked for again.
 */
export async function confirmTrackedSubscription(request: {
  share?: SubscriptionShare
  isCurrent: () => boolean
  generation: () => string
  missing: () => string[]
  /** False: nothing was sent. */
  send: (topics: string[]) => Promise<boolean>
  acknowledge: (topics: string[]) => void
}): Promise<void> {
  const { share, isCurrent, generation, missing, send, acknowledge } = request
  while (isCurrent()) {
    const started = generation()
    const topics = missing()
    if (topics.length === 0) return
    const confirmed = await (share ? joinConfirmation(share, started, topics, send) : send(topics))
    if (!isCurrent()) return
    if (!confirmed || generation() !== started) continue
    acknowledge(topics)
    return
  }
}

function joinConfirmation(
  { scope, deviceId }: SubscriptionShare,
  generation: string,
  topics: string[],
  send: (topics: string[]) => Promise<boolean>,
): Promise<boolean> {
  const key = JSON.stringify([deviceId, generation, [...topics].sort()])
  return flightsOf(confirmations, scope).run(key, () => send(topics))
}

/** One request for all topics that are not being released already. */
export async function releaseTrackedSubscription(request: {
  share: SubscriptionShare
  topics: readonly string[]
  generation: (topic: string) => string
  send: (topics: string[]) => Promise<void>
}): Promise<void> {
  const { share, topics, generation, send } = request
  const flights = flightsOf(releases, share.scope)
  const own: string[] = []
  let sending: Promise<void> | undefined
  const outcomes = await Promise.allSettled(
    topics.map((topic) => {
      const key = JSON.stringify([share.deviceId, topic, generation(topic)])
      if (!flights.has(key)) own.push(topic)
      // Sent after this turn, when the list is whole and a screen that replaces another has taken its topics over.
      return flights.run(key, () => {
        sending ??= send(own)
        return sending
      })
    }),
  )
  for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason
}
