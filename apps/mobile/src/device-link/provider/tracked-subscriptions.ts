/** Sends on their way, by the client they go through: two screens that want the same thing cause one request. */
const confirmations = new WeakMap<object, Map<string, Promise<boolean>>>()
const releases = new WeakMap<object, Map<string, Promise<void>>>()

export interface SubscriptionShare {
  scope: object
  deviceId: string
}

function flightsOf<Flight>(book: WeakMap<object, Map<string, Flight>>, scope: object): Map<string, Flight> {
  let flights = book.get(scope)
  if (!flights) {
    flights = new Map()
    book.set(scope, flights)
  }
  return flights
}

function register<Result>(flights: Map<string, Promise<Result>>, keys: string[], flight: Promise<Result>): void {
  for (const key of keys) flights.set(key, flight)
  const forget = () => {
    for (const key of keys) if (flights.get(key) === flight) flights.delete(key)
  }
  flight.then(forget, forget)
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
  const flights = flightsOf(confirmations, scope)
  const key = JSON.stringify([deviceId, generation, [...topics].sort()])
  const running = flights.get(key)
  if (running) return running
  const flight = send(topics)
  register(flights, [key], flight)
  return flight
}

export async function releaseTrackedSubscription(request: {
  share: SubscriptionShare
  topics: readonly string[]
  generation: (topic: string) => string
  send: (topics: string[]) => Promise<void>
}): Promise<void> {
  const { share, topics, generation, send } = request
  const flights = flightsOf(releases, share.scope)
  const joined = new Set<Promise<void>>()
  const own: string[] = []
  const keys: string[] = []
  for (const topic of topics) {
    const key = JSON.stringify([share.deviceId, topic, generation(topic)])
    const running = flights.get(key)
    if (running) joined.add(running)
    else {
      own.push(topic)
      keys.push(key)
    }
  }
  if (own.length > 0) {
    // Later, so that a screen which replaces another takes the topic over before anything is sent.
    const flight = Promise.resolve().then(() => send(own))
    register(flights, keys, flight)
    joined.add(flight)
  }
  const outcomes = await Promise.allSettled(joined)
  for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason
}
