/*
 * Keeps the set of topics each computer has confirmed and stamps gains and losses with numbers
 * from one rising counter. Changes pass through the overridden `set`, `delete` and `clear`, so the
 * stamps and the `changed` callback stay in step with the map. The helpers below work on that map:
 * one finds what still has to be asked for, the others add confirmed topics or take them out.
 */
import type { DeviceLinkTopicRegistry } from './topic-registry'

/**
 * The leading 0 makes an empty list answer 0 instead of -Infinity.
 */
const highest = (numbers: Iterable<number>) => Math.max(0, ...numbers)

/**
 * The topics that each computer has confirmed, numbered so that others can tell a new confirmation from the old one:
 * `identity` names the confirmations now in force, `generation` moves whenever one on its way has become worthless.
 */
export class SubscriptionAcknowledgements extends Map<string, ReadonlySet<string>> {
  /**
   * Shared by all computers and never reset, so a later event outranks every earlier one, even
   * across `clear`.
   */
  revision = 0
  clearedAt = 0
  private readonly revisions = new Map<string, Map<string, number>>()
  private readonly invalidations = new Map<string, number>()
  private readonly topicInvalidations = new Map<string, Map<string, number>>()
  private readonly changed: (gained: string[], lost: string[]) => void

  constructor(changed: (gained: string[], lost: string[]) => void = () => {}) {
    super()
    this.changed = changed
  }

  override set(deviceId: string, topics: ReadonlySet<string>): this {
    const previous = this.get(deviceId)
    // A repeated confirmation of the same topics changes no number and tells nobody.
    if (previous?.size === topics.size && [...topics].every((topic) => previous.has(topic))) return this
    super.set(deviceId, topics)
    this.revision += 1
    const known = this.revisions.get(deviceId)
    // Topics already confirmed keep their number: {a} stored at 1 and {a, b} at 2 gives a=1, b=2,
    // so `identity` of a alone stays 1.
    this.revisions.set(deviceId, new Map([...topics].map((topic) => [topic, known?.get(topic) ?? this.revision])))
    const lost = [...(previous ?? [])].filter((topic) => !topics.has(topic))
    if (lost.length > 0) this.invalidate(deviceId, lost)
    const gained = [...topics].filter((topic) => !previous?.has(topic))
    this.changed(gained, lost)
    return this
  }

  override delete(deviceId: string): boolean {
    const lost = this.get(deviceId)
    super.delete(deviceId)
    this.revisions.delete(deviceId)
    this.topicInvalidations.delete(deviceId)
    // Runs even when nothing was confirmed, so an answer still on its way is outdated too. Its
    // number exceeds the topic numbers just dropped.
    this.invalidate(deviceId)
    if (lost) this.changed([], [...lost])
    return lost !== undefined
  }

  override clear(): void {
    const lost = [...this.values()].flatMap((topics) => [...topics])
    const held = this.size > 0
    super.clear()
    this.revisions.clear()
    this.invalidations.clear()
    this.topicInvalidations.clear()
    // Stands in for the per-computer numbers dropped above; without it `generation` would fall
    // back to an old value.
    this.clearedAt = ++this.revision
    if (held) this.changed([], lost)
  }

  invalidate(deviceId: string, topics?: readonly string[]): void {
    this.revision += 1
    if (!topics) {
      this.invalidations.set(deviceId, this.revision)
      return
    }
    const byTopic = this.topicInvalidations.get(deviceId) ?? new Map<string, number>()
    for (const topic of topics) byTopic.set(topic, this.revision)
    this.topicInvalidations.set(deviceId, byTopic)
  }

  release(deviceId: string, topics: readonly string[]): void {
    if (topics.length === 0) return
    // Comes before the lookup because a topic may be released while its confirmation is still
    // pending.
    this.invalidate(deviceId, topics)
    const acknowledged = this.get(deviceId)
    if (acknowledged) this.set(deviceId, new Set([...acknowledged].filter((topic) => !topics.includes(topic))))
  }

  identity(deviceId: string, topics: readonly string[]): number | null {
    const acknowledged = this.get(deviceId)
    // One unconfirmed topic is enough for null.
    if (!acknowledged || topics.some((topic) => !acknowledged.has(topic))) return null
    return highest(topics.map((topic) => this.revisions.get(deviceId)?.get(topic) ?? 0))
  }

  generation(deviceId: string, topics: readonly string[] = []): number {
    const byTopic = this.topicInvalidations.get(deviceId)
    // After a clear at 5 and an invalidation of one topic at 6, that topic answers 6 and its
    // neighbours 5.
    const whole = this.invalidations.get(deviceId) ?? this.clearedAt
    return highest([whole, ...topics.map((topic) => byTopic?.get(topic) ?? 0)])
  }
}

export function topicsMissingRemoteAck(
  acknowledgements: SubscriptionAcknowledgements,
  deviceId: string,
  topics: readonly string[],
): string[] {
  const acknowledged = acknowledgements.get(deviceId)
  return [...new Set(topics)].filter((topic) => !acknowledged?.has(topic))
}

export function markRemoteTopicsSubscribed(
  acknowledgements: SubscriptionAcknowledgements,
  deviceId: string,
  topics: readonly string[],
): void {
  if (!deviceId || topics.length === 0) return
  // `set` replaces the whole set, so topics left out of the union would count as lost.
  acknowledgements.set(deviceId, new Set([...(acknowledgements.get(deviceId) ?? []), ...topics]))
}

/** A topic that its last owner dropped while the computer answered is not live. Returns those marked. */
export function markHeldRemoteTopicsSubscribed(
  acknowledgements: SubscriptionAcknowledgements,
  registry: DeviceLinkTopicRegistry,
  deviceId: string,
  topics: readonly string[],
): string[] {
  const held = topics.filter((topic) => registry.hasTopic(deviceId, topic))
  markRemoteTopicsSubscribed(acknowledgements, deviceId, held)
  return held
}

export function markRemoteTopicsUnsubscribed(
  acknowledgements: SubscriptionAcknowledgements,
  deviceId: string,
  topics: readonly string[],
): void {
  const acknowledged = acknowledgements.get(deviceId)
  if (!acknowledged) return
  const left = new Set([...acknowledged].filter((topic) => !topics.includes(topic)))
  // Dropping the entry moves the generation for the whole computer, not just for these topics.
  if (left.size === 0) acknowledgements.delete(deviceId)
  else acknowledgements.set(deviceId, left)
}
