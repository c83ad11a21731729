/*
 * Keeps the channels to all peers of one socket on a single engine. Dialled and incoming
 * connections both pass through open, which initializes a channel, registers it and starts serving
 * it. Engine activity and waiting sends lead to the same serve loop, which polls, delivers and
 * flushes one channel at a time per id. The channels share one byte budget, and a change in the
 * admission version closes those whose device is no longer admitted. Closing drains the channels
 * before the engine is destroyed.
 */
import { type Clock, systemClock } from '../clock.ts'
import type { SkeinDialRequest, SkeinTransport, SkeinTransportOptions } from './client/socket-types.ts'
import type { PeerAddress, SkeinEngine, SkeinNetwork } from './engine/engine-types.ts'
import { type ChannelOwner, NativeChannel } from './native-channel.ts'
import { SkeinError } from './skein-error.ts'

/** What all channels together may hold for the engine. */
const MAX_RESERVED_BYTES = 16_777_216

interface Served {
  channel: NativeChannel
  isRunning: boolean
  /** Something happened while the channel was being served. */
  isDue: boolean
}

/** Channels to the peers of one socket, by an engine that belongs to the transport and ends with it. */
export class NativeTransport implements SkeinTransport {
  readonly dial: { udp?: { port: number } }
  private readonly engine: SkeinEngine
  private readonly network: SkeinNetwork
  private readonly options: SkeinTransportOptions
  private readonly local: PeerAddress[]
  private readonly clock: Clock
  private readonly served = new Map<number, Served>()
  private reservedBytes = 0
  private admission: number
  private isClosed = false
  private onEmpty: (() => void) | null = null

  private constructor(
    engine: SkeinEngine,
    network: SkeinNetwork,
    options: SkeinTransportOptions,
    addresses: readonly string[],
    clock: Clock,
  ) {
    const port = network.udp?.port
    this.engine = engine
    this.network = network
    this.options = options
    this.clock = clock
    // Without a UDP port there is nothing to dial directly, so no port is offered and no addresses
    // are told to peers.
    this.dial = port ? { udp: { port } } : {}
    this.local = port ? addresses.map((address) => ({ address, port })) : []
    this.admission = options.admissionVersion()
  }

  static async create(
    engine: SkeinEngine,
    options: SkeinTransportOptions,
    addresses: readonly string[] = [],
    clock: Clock = systemClock,
  ): Promise<NativeTransport> {
    const { network } = engine
    if (!network) throw new SkeinError('SKEIN_ENGINE_WITHOUT_NETWORK')
    const transport = new NativeTransport(engine, network, options, addresses, clock)
    transport.listen()
    return transport
  }

  private listen(): void {
    const { network, options } = this
    const { uplink } = options.relay
    network.admit(options.admit, options.relayIdOf)
    // Joins both directions of the relay: the engine sends through the uplink, and what
    // attachRelay returns takes the datagrams that arrive.
    uplink.onDatagram(network.attachRelay((relayId, datagram) => uplink.send(relayId, datagram)))
    network.onActivity((id) => this.serve(id))
    network.onIncoming(({ id, remoteId }) => {
      this.open(id, remoteId).then(
        (channel) => options.onIncoming(channel),
        () => this.detach(id),
      )
    })
  }

  async connect({ id: key, dial }: SkeinDialRequest): Promise<NativeChannel> {
    const id = await this.engine.command({ op: 'connect', key, ...dial })
    try {
      return await this.open(id, key)
    } catch (error) {
      // The engine already holds a connection under this id, so a failed opening has to disconnect
      // it.
      this.detach(id)
      throw error
    }
  }
  private async open(id: number, remoteId: string): Promise<NativeChannel> {
    if (this.isClosed) throw new SkeinError('NATIVE_CONNECTION_CLOSED')
    const channel = new NativeChannel(this.owner, id, remoteId, this.local, this.clock)
    await channel.initialize()
    channel.receive(await this.engine.command({ op: 'poll', id }))
    // Until this entry exists, serve ignores the id and any wake or activity for it is lost; the
    // call that follows makes up for that.
    this.served.set(id, { channel, isRunning: false, isDue: false })
    this.serve(id)
    return channel
  }

  private readonly owner: ChannelOwner = {
    call: (command) => this.engine.command(command),
    reserve: (bytes) => {
      // Checked before adding, so a refusal changes nothing: with 16,777,000 bytes held, 216 more
      // fit and 300 don't.
      if (this.reservedBytes + bytes > MAX_RESERVED_BYTES) throw new SkeinError('NATIVE_BACKPRESSURE')
      this.reservedBytes += bytes
    },
    release: (bytes) => {
      this.reservedBytes -= bytes
    },
    wake: (id) => this.serve(id),
    detach: (id) => this.detach(id),
  }

  /** Takes what came and gives what waits; one run at a time for each channel. */
  private async serve(id: number): Promise<void> {
    const served = this.served.get(id)
    if (!served) return
    // Marked before the check for a running loop, so a call that comes in meanwhile makes that
    // loop go round once more instead of starting a second.
    served.isDue = true
    if (served.isRunning) return
    served.isRunning = true
    this.reviewAdmissions()
    try {
      // The channel may have been detached by the review above or during an await; then nothing
      // more is polled for it.
      while (served.isDue && this.served.has(id)) {
        // Cleared before the poll, so whatever happens during the awaits sets it again and isn't
        // missed.
        served.isDue = false
        served.channel.receive(await this.engine.command({ op: 'poll', id }))
        await served.channel.flush()
      }
    } catch {
      // A failed poll or write ends this channel alone; disposing it also returns its reservation
      // and detaches it.
      served.channel.dispose()
    } finally {
      served.isRunning = false
    }
  }

  /** Whoever was taken off the directory hears nothing more. */
  private reviewAdmissions(): void {
    const version = this.options.admissionVersion()
    if (version === this.admission) return
    // Stored before closing anything, so a close handler that leads back here doesn't start the
    // round again.
    this.admission = version
    // Closing removes entries from the map, so the round goes over a copy.
    for (const { channel } of [...this.served.values()])
      if (!this.options.admit(channel.remoteId)) channel.close({ drain: false })
  }

  private detach(id: number): void {
    this.served.delete(id)
    // This merely resolves a promise, so a waiting close goes on after the disconnect below has
    // been issued.
    if (this.served.size === 0) this.onEmpty?.()
    this.engine.command({ op: 'disconnect', id }).catch(() => undefined)
  }

  /** Lets the channels say what they still hold. */
  async close(): Promise<void> {
    // A repeated call returns at once and doesn't wait for the first to end.
    if (this.isClosed) return
    this.isClosed = true
    const { served } = this
    if (served.size > 0) {
      await new Promise<void>((resolve) => {
        // Set before the channels are closed, so that the last one to detach finds it. Each
        // channel gives up draining after its own time limit, which keeps this wait from lasting
        // forever.
        this.onEmpty = resolve
        for (const { channel } of [...served.values()]) channel.close()
      })
    }
    await this.engine.destroy()
  }
}
