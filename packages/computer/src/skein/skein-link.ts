/*
 * Joins this computer to the peer network as a device. The first need enrols it and keeps one
 * client and signing engine for all later calls; each connect() then opens a socket of its own
 * with a second engine that may use UDP. Envelopes travel over that socket, except notifications,
 * which are sealed for each device through the client. The socket also brings guests' requests,
 * which are put to admitsGuest and answered with a signed delegation.
 */
import { sha256 } from '@noble/hashes/sha2.js'
import { createDatagramPeer } from 'tamber-shared/direct-link/datagram-peer'
import type { NotifyPayload } from 'tamber-shared/envelope'
import { PortableSkeinClient } from 'tamber-shared/skein/client/signed-client'
import { SkeinSocket } from 'tamber-shared/skein/client/socket'
import { type SkeinDelegation, type SkeinDelegationRequest, skeinChecks } from 'tamber-shared/skein/delegations'
import { toBase64Url } from 'tamber-shared/skein/encodings'
import type { SkeinEngine, SkeinPlatform } from 'tamber-shared/skein/engine/engine-types'
import { createSkeinEngine } from 'tamber-shared/skein/engine/skein-engine'
import { enrollDevice } from 'tamber-shared/skein/enrollment'
import { NativeTransport } from 'tamber-shared/skein/native-transport'
import { sendSkeinNotification } from 'tamber-shared/skein/notifications'
import type { UplinkWebSocket } from 'tamber-shared/skein/uplink'
import { createConnectionListeners } from '../link/connection-listeners.ts'
import type { Machine } from '../machine.ts'
import type { HostConnection, HostRelayLink } from '../types.ts'
import { signDelegation } from './guest-admission.ts'

export interface SkeinMembership {
  /** Where the network's service is. */
  baseUrl: () => string
  networkId: string
  rootPublicKey: string
  accountId: string
  deviceId: string
  name: string
  /** Secret, and the same after a restart. */
  seed: string
  /** By which the service knows that the computer may take part. */
  authorization: string
  /** Whether the computer lets a guest in. Without it, none comes. */
  admitsGuest?(request: SkeinDelegationRequest): boolean
}
/**
 * What the surroundings can do; where createPeer or openUdp is missing, the engine is created
 * without that entry.
 */
export interface SkeinMachine {
  createWebSocket(url: string, headers: Record<string, string>): UplinkWebSocket
  createPeer?: Machine['createPeer']
  openUdp?: SkeinPlatform['openUdp']
  /** At which the computer can be reached by UDP. */
  addresses?: string[]
}

/**
 * Devices beyond this count are passed over for one piece of news: of 300 that want it, 44 get
 * nothing.
 */
const MAX_NOTIFIED = 256

interface MediaRecipient {
  /**
   * The relay id for a guest, the peer id as it was given for a phone.
   */
  id: string
  transportKey: string
  /** Of a guest: what its host lets it do. */
  delegation?: SkeinDelegation
}

/** The computer as a device of a peer network: phones reach it over channels that nobody else can read. */
export class SkeinLink implements HostRelayLink {
  private readonly membership: SkeinMembership
  private readonly machine: SkeinMachine
  /**
   * Holds the promise, not its result, so that callers who come during enrolment share one
   * attempt.
   */
  private identity: Promise<{ client: PortableSkeinClient; signer: SkeinEngine }> | null = null
  /**
   * The socket opened last, which recipientFor asks; null while there is none.
   */
  private socket: SkeinSocket | null = null
  private readonly decided = new Set<string>()

  constructor(membership: SkeinMembership, machine: SkeinMachine) {
    this.membership = membership
    this.machine = machine
  }

  /** The computer's own client of the network's service, with the engine that holds its keys. */
  async open() {
    this.identity ??= this.enroll()
    try {
      return await this.identity
    } catch (error) {
      // Forgets the failed attempt; otherwise every later call would get the same rejection.
      this.identity = null
      throw error
    }
  }

  /** For whom a file is to be encrypted: a phone that speaks over this link, or somebody's guest. */
  recipientFor(peerId: string): MediaRecipient | null {
    const { socket } = this
    const guest = socket?.scopedPeerTarget(peerId)
    if (guest) return { id: guest.relayId, transportKey: guest.transportKey, delegation: guest.delegation }
    // A phone counts only while the socket has a path to it and knows its certificate. Null tells
    // the caller that it can't encrypt for this peer.
    const transportKey = socket?.pathTo(peerId) ? socket.certificateFor(peerId)?.transportKey : undefined
    return transportKey ? { id: peerId, transportKey } : null
  }

  connect(): HostConnection {
    const { deviceId } = this.membership
    const { subscriptions, tell, tellEnd } = createConnectionListeners()
    // Texts sent before the socket is there wait here.
    const early: string[] = []
    let socket: SkeinSocket | null = null
    let isOpen = true
    // Runs its course once, whether the socket closes, opening fails or the caller closes first. A
    // close event that follows the caller's own close() finds isOpen false and tells nobody a
    // second time. Without a code it reports 1006, the WebSocket code for a connection lost
    // without a close frame.
    const end = (code = 1006) => {
      if (!isOpen) return
      isOpen = false
      // A later connect() may have put its own socket here, which must stay.
      if (this.socket === socket) this.socket = null
      tellEnd(code, '')
    }
    this.openSocket().then(
      (opened) => {
        // The caller closed while the socket was still being opened; close() had nothing to close
        // then, so it happens now.
        if (!isOpen) {
          opened.close()
          return
        }
        socket = opened
        this.socket = opened
        opened.on('open', () => {
          // Waiting texts leave in the order in which they were sent, and the emptied list lets
          // later ones go straight out.
          for (const text of early) opened.send(text)
          early.length = 0
        })
        opened.on('message', (data) => tell(JSON.parse(String(data))))
        opened.on('close', end)
      },
      () => end(),
    )
    const notify = (news: NotifyPayload) => void this.notifyPhones(news).catch(() => undefined)
    return {
      deviceId,
      get isOpen() {
        return isOpen
      },
      send(envelope) {
        // Turned into text at once, so a change to the envelope while it waits doesn't reach the
        // phone.
        const text = JSON.stringify(envelope)
        if (!isOpen) return
        // Goes out through the service's client, so it needn't wait for the socket.
        if (envelope.kind === 'notify') {
          notify(envelope.payload as NotifyPayload)
          return
        }
        // While anything waits, new texts queue up behind it; sent directly, they would overtake
        // it.
        if (socket && early.length === 0) socket.send(text)
        else early.push(text)
      },
      ...subscriptions,
      close(code = 1000) {
        socket?.close(code)
        end(code)
      },
    }
  }

  /** The service repeats what is still open. */
  private async decide(request: SkeinDelegationRequest): Promise<void> {
    const { id, requestedAt } = request
    // With the time in it, the same id asked again later counts as a new request.
    const asked = `${id} ${requestedAt}`
    // A refusal isn't remembered: when the service repeats the request, the guest may have joined
    // the task and is looked at afresh.
    if (this.decided.has(asked) || !this.membership.admitsGuest?.(request)) return
    // Marked before the first await, so a repeat that arrives during signing isn't answered twice.
    this.decided.add(asked)
    try {
      const { client, signer } = await this.open()
      await client.request('POST', '/delegations', await signDelegation(request, client, signer))
    } catch (error) {
      // Nothing was delivered, so the next repeat has to be allowed through.
      this.decided.delete(asked)
      throw error
    }
  }

  /** Those that want to be told; each can open what is sealed for it alone. */
  private async notifyPhones(news: NotifyPayload): Promise<void> {
    const { client, signer } = await this.open()
    const devices = await client.directory()
    // A device without a notification key can't be served, and a target narrows the news to that
    // one device.
    const wanted = devices.filter(
      ({ notificationKey, certificate }) =>
        notificationKey && (!news.targetDeviceId || news.targetDeviceId === certificate.deviceId),
    )
    // One after the other; a device that fails doesn't keep the news from those after it.
    for (const device of wanted.slice(0, MAX_NOTIFIED))
      await sendSkeinNotification(client, signer, device, news).catch(() => undefined)
  }

  private createEngine(udp: boolean): Promise<SkeinEngine> {
    const { createPeer, openUdp } = this.machine
    const { seed, deviceId, networkId } = this.membership
    return createSkeinEngine(
      { seed, deviceId, context: networkId, udp },
      {
        ...(openUdp && { openUdp }),
        ...(createPeer && { createDatagramPeer: (events) => createDatagramPeer(createPeer, events) }),
      },
    )
  }

  private async enroll() {
    const { baseUrl, networkId, rootPublicKey, name: deviceName, authorization } = this.membership
    // This engine signs and stays with the client for the life of the link, so it is made without
    // UDP.
    const signer = await this.createEngine(false)
    const { certificate } = await enrollDevice({
      ...{ engine: signer, networkId, rootPublicKey, deviceName },
      async post(path, body) {
        const headers = { 'content-type': 'application/json', authorization }
        const response = await fetch(baseUrl() + path, { method: 'POST', headers, body: JSON.stringify(body) })
        return response.json()
      },
    })
    const client = new PortableSkeinClient(baseUrl(), signer, certificate, rootPublicKey, {
      assertCurrent() {},
      ...skeinChecks,
      sha256: (bytes) => toBase64Url(sha256(bytes)),
      createWebSocket: this.machine.createWebSocket,
      ownerPinnedHttp: true,
    })
    return { client, signer }
  }

  private async openSocket(): Promise<SkeinSocket> {
    const { client } = await this.open()
    // Made from the same seed, but for this socket alone. If opening fails it is destroyed below,
    // while the signing engine is left as it is.
    const engine = await this.createEngine(true)
    try {
      return await SkeinSocket.openWithBindings({
        client,
        userId: this.membership.accountId,
        scoped: true,
        // Failures can be dropped here because decide has taken back its mark and waits for the
        // service's next repeat.
        onDelegationRequests: (requests) => {
          for (const request of requests) this.decide(request).catch(() => undefined)
        },
        bindings: {
          ...skeinChecks,
          createTransport: (options) => NativeTransport.create(engine, options, this.machine.addresses),
        },
      })
    } catch (error) {
      await engine.destroy()
      throw error
    }
  }
}
