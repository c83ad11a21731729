import { parseFsWatchTopic, parseSessionTopic, SESSIONS_TOPIC } from 'tamber-shared/event-topics'

/** "sessions", one session's events, or the changes below one folder; a computer is never asked for anything else. */
const isTopic = (topic: string): boolean =>
  topic === SESSIONS_TOPIC || parseSessionTopic(topic) !== null || parseFsWatchTopic(topic) !== null

export const normalizeDeviceLinkTopics = (topics: readonly string[]): string[] => topics.filter(isTopic)

/** The sessions whose events these topics carry. */
export const sessionsOf = (topics: readonly string[]): string[] =>
  topics.flatMap((topic) => parseSessionTopic(topic) ?? [])

export interface DeviceTopicSnapshot {
  deviceId: string
  openLink: boolean
  topics: string[]
}

/** What the app's parts want of each computer, whatever the state of the connections. */
export class DeviceLinkTopicRegistry {
  private readonly openLinks = new Set<string>()
  private readonly owners = new Map<string, Map<string, Set<string>>>()

  trackOpenLink(deviceId: string): void {
    if (deviceId) this.openLinks.add(deviceId)
  }

  untrackOpenLink(deviceId: string): void {
    this.openLinks.delete(deviceId)
  }

  trackSubscribe(owner: string, deviceId: string, topics: readonly string[]): void {
    const wanted = normalizeDeviceLinkTopics(topics)
    if (!owner || !deviceId || wanted.length === 0) return
    const held = this.owners.get(deviceId) ?? new Map<string, Set<string>>()
    this.owners.set(deviceId, held)
    for (const topic of wanted) held.set(topic, (held.get(topic) ?? new Set()).add(owner))
  }

  /** Without topics: all that this owner holds. Returns those that nobody wants any more. */
  untrackSubscribe(owner: string, deviceId: string, topics?: readonly string[]): string[] {
    const held = this.owners.get(deviceId)
    if (!held) return []
    const released: string[] = []
    for (const topic of topics ? normalizeDeviceLinkTopics(topics) : [...held.keys()]) {
      const owners = held.get(topic)
      if (!owners?.delete(owner) || owners.size > 0) continue
      held.delete(topic)
      released.push(topic)
    }
    if (held.size === 0) this.owners.delete(deviceId)
    return released
  }

  hasTopic(deviceId: string, topic: string): boolean {
    return this.owners.get(deviceId)?.has(topic) === true
  }

  snapshotDevice(deviceId: string): DeviceTopicSnapshot | null {
    const openLink = this.openLinks.has(deviceId)
    const topics = [...(this.owners.get(deviceId)?.keys() ?? [])].sort()
    return openLink || topics.length > 0 ? { deviceId, openLink, topics } : null
  }

  /** Computers with topics first: they are what somebody looks at. */
  deviceIds(): string[] {
    const withTopics = [...this.owners.keys()].sort()
    return [...withTopics, ...[...this.openLinks].filter((deviceId) => !this.owners.has(deviceId)).sort()]
  }

  snapshot(): DeviceTopicSnapshot[] {
    return this.deviceIds().flatMap((deviceId) => this.snapshotDevice(deviceId) ?? [])
  }

  clear(): void {
    this.openLinks.clear()
    this.owners.clear()
  }
}
