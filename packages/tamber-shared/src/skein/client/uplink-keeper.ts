import type { Clock } from '../../clock.ts'
import { RetryDelays } from '../retry-delays.ts'
import type { PortableUplink } from '../uplink.ts'
import type { PortableSkeinClient } from './signed-client.ts'

/** The service says by these that this device was taken off the network. */
const REMOVED_CODES = [4410, 4401, 4403]
const REMOVED = /^SKEIN_(?:UPGRADE_(?:401|403)|CLOSED_(?:4410|4401|4403))$/

export interface UplinkEvents {
  /** A new uplink, with its directory. */
  onUp(uplink: PortableUplink): void
  onDirectory(uplink: PortableUplink): void
  onRemoved(): void
}

/** Holds a connection to the network's service, for as long as it lets this device in. */
export class UplinkKeeper {
  current: PortableUplink | null = null
  /** One more at every attempt: what belongs to an earlier one changes nothing any more. */
  generation = 0
  private isClosed = false
  private readonly retry: RetryDelays
  private readonly client: () => PortableSkeinClient
  private readonly events: UplinkEvents

  constructor(client: () => PortableSkeinClient, events: UplinkEvents, clock: Clock) {
    this.client = client
    this.events = events
    this.retry = new RetryDelays(clock)
  }

  async connect(): Promise<void> {
    const generation = ++this.generation
    let uplink: PortableUplink
    try {
      uplink = await this.client().connect()
    } catch (error) {
      const isCurrent = !this.isClosed && generation === this.generation
      if (isCurrent && error instanceof Error && REMOVED.test(error.message)) this.events.onRemoved()
      throw error
    }
    if (this.isClosed || generation !== this.generation) {
      uplink.close()
      return
    }
    this.current = uplink
    this.retry.reset()
    uplink.on('directory', () => {
      if (this.current === uplink) this.events.onDirectory(uplink)
    })
    uplink.on('close', (code: number) => {
      if (this.current !== uplink || this.isClosed) return
      this.current = null
      if (REMOVED_CODES.includes(code)) this.events.onRemoved()
      else this.reconnectLater()
    })
    this.events.onUp(uplink)
  }

  reconnectLater(): void {
    if (this.isClosed) return
    this.retry.plan(() => {
      this.connect().catch(() => this.reconnectLater())
    })
  }

  /**
   * An uplink that ended without a word, as while a phone sleeps, looks like one on which nobody speaks: after so long a
   * silence another one takes its place. False when there is no need.
   */
  renewAfterSilence(ms: number): boolean {
    if (this.isClosed || !this.current || this.current.silentMs < ms) return false
    this.drop()
    this.connect().catch(() => this.reconnectLater())
    return true
  }

  /** Leaves the present uplink, whose end then means nothing. */
  drop(): void {
    const { current } = this
    this.current = null
    this.generation++
    this.retry.cancel()
    current?.close()
  }

  close(): void {
    this.isClosed = true
    this.drop()
  }
}
