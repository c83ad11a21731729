import type { Clock } from 'tamber-shared/clock'
import { DirectLinkNegotiator } from 'tamber-shared/direct-link/negotiator'
import { createDirectRtcRuntime } from 'tamber-shared/direct-link/rtc-runtime'
import type { DirectPath } from 'tamber-shared/direct-link/types'
import { type DeviceLinkEnvelope, DIRECT_LINK_SIGNAL } from 'tamber-shared/envelope'
import { isRecord } from 'tamber-shared/is-record'
import { PROTOCOL_VERSION } from 'tamber-shared/protocol'
import type { PhoneLink } from '../link/phone-link.ts'
import type { Machine } from '../machine.ts'

export interface DirectPathsOptions {
  /** Absent on a machine that has none. */
  createPeer: Machine['createPeer']
  clock: Clock
  deviceId: () => string | null
  linkOf: (phoneId: string) => PhoneLink | undefined
  write: (envelope: DeviceLinkEnvelope) => void
  /** Nothing is taken in and nothing said. */
  hangs: () => boolean
}

/** Ways from the computer to its phones past the relay. */
export class DirectPaths {
  private readonly options: DirectPathsOptions
  private readonly negotiator: DirectLinkNegotiator | null
  private readonly paths = new Map<string, DirectPath>()
  private isFailing = false

  constructor(options: DirectPathsOptions) {
    const { createPeer, clock, deviceId, linkOf, write } = options
    this.options = options
    this.negotiator =
      createPeer === undefined
        ? null
        : new DirectLinkNegotiator(
            {
              runtime: createDirectRtcRuntime(createPeer),
              identity: deviceId,
              streams: (phoneId) => linkOf(phoneId)?.directStreams ?? null,
              id: () => globalThis.crypto.randomUUID(),
              signal: (dst, payload) =>
                write({ v: PROTOCOL_VERSION, kind: 'push', dst, payload: { channel: DIRECT_LINK_SIGNAL, payload } }),
              attach: (phoneId, path) => this.attach(phoneId, path),
            },
            clock,
          )
  }

  get isPossible(): boolean {
    return this.negotiator !== null
  }
  /** The link to the phone stands, or says something: a path may be due. */
  ready = (phoneId: string) => this.negotiator?.ready(phoneId)
  forget = (phoneId: string) => this.negotiator?.forget(phoneId)
  clear = () => this.negotiator?.clear()

  /** Takes what the phone says about its path; anything else is not for here. */
  receive({ src, kind, payload }: DeviceLinkEnvelope): boolean {
    if (!src || kind !== 'push' || !isRecord(payload) || payload.channel !== DIRECT_LINK_SIGNAL) return false
    this.negotiator?.receive(src, payload.payload)
    return true
  }

  get count(): number {
    return this.paths.size
  }

  /** The computer hears its phones once more, but its answer is lost, and all paths with it. */
  failWithNextAnswer(): void {
    this.isFailing = true
  }

  private fail(): void {
    if (!this.isFailing) return
    this.isFailing = false
    for (const path of [...this.paths.values()]) path.close('network-failed')
  }

  private attach(phoneId: string, path: DirectPath) {
    const { options } = this
    const link = options.linkOf(phoneId)
    this.paths.set(phoneId, path)
    link?.usePath({
      send: (text) => {
        if (options.hangs()) return
        if (this.isFailing) options.clock.setTimeout(() => this.fail(), 0)
        else path.send(text)
      },
    })
    const isActive = () => this.paths.get(phoneId) === path
    return {
      isActive,
      drained() {},
      receive(text: string) {
        if (options.hangs()) return
        // Who speaks is known from the channel, whatever the frame says.
        link?.handle({ ...JSON.parse(text), src: phoneId })
      },
      closed: () => {
        if (!isActive()) return
        this.paths.delete(phoneId)
        link?.usePath(null)
      },
    }
  }
}
