/*
 * Runs a host and a scripted phone in one process, joined by a relay that exists only in memory.
 * `startComputer` gives the host an in-memory store, a temporary folder, a fast clock and the
 * phone's `connect` as its relay. The phone plays its own half of the link: `open` settles whether
 * calls are numbered, `invoke` waits for the answer that carries its id, and `receive` puts
 * incoming frames in order before it wakes whoever waits in `until`.
 */
import { randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Clock } from 'tamber-shared/clock'
import type {
  DeviceLinkEnvelope,
  InvokeResultPayload,
  LinkAcceptPayload,
  PushPayload,
  SharedTaskScope,
} from 'tamber-shared/envelope'
import type { PlainRecord } from 'tamber-shared/is-record'
import { PROTOCOL_VERSION } from 'tamber-shared/protocol'
import {
  decodeTransportJson,
  encodeReliableFrames,
  makeTransportAck,
  parseTransportAck,
  parseTransportPayload,
} from 'tamber-shared/reliable-frames'
import { pluginFolders } from '../../../sandbox/src/plugin-folders.ts'
import { openState, type State } from '../../../sandbox/src/state.ts'
import { createHost } from '../create-host.ts'
import { nodeMachine } from '../node/node-machine.ts'
import { SqlStore } from '../node/sql-store.ts'
import type { Host, HostConnection, HostOptions } from '../types.ts'

/** Waits of seconds pass in milliseconds. */
const SPEED = 50
/**
 * Timers and `monotonic` are scaled alike, so a timer of 5000 ms fires after about 100 ms, in
 * which `monotonic` also advances by about 5000. `now` stays real time, so dates don't run ahead.
 */
const quickClock: Clock = {
  now: () => Date.now(),
  monotonic: () => performance.now() * SPEED,
  setTimeout: (callback, ms) => ({ id: setTimeout(callback, ms / SPEED) }),
  clearTimeout: (timer) => timer && clearTimeout(timer.id as NodeJS.Timeout),
}

export interface TestComputer {
  options: HostOptions
  host: Host
  phone: TestPhone
  /** Kills the program and starts it again on what it has stored. */
  restart(): Promise<void>
  end(): Promise<void>
}

export function startComputer(options: Partial<HostOptions> = {}): TestComputer {
  const folder = mkdtempSync(join(tmpdir(), 'zephyn-host-'))
  const state: State = openState(':memory:')
  const phone = new TestPhone()
  // The caller's options are spread last and replace these defaults; with a `relay` of their own,
  // the host no longer reaches this phone.
  const hostOptions: HostOptions = {
    store: new SqlStore(state, 'computer', quickClock.now),
    machine: nodeMachine,
    clock: quickClock,
    relay: { connect: () => phone.connect() },
    objects: { put: async (name) => name, get: async () => null },
    workFolder: join(folder, 'home'),
    name: 'Test Computer',
    deviceId: 'computer',
    accountId: 'ada',
    agentPace: 0,
    plugins: pluginFolders,
    ...options,
  }
  const computer: TestComputer = {
    options: hostOptions,
    host: createHost(hostOptions),
    phone,
    async restart() {
      await computer.host.stop()
      // Store and work folder are the ones from before, which is how stored data survives. A
      // reference to `computer.host` kept from before the restart still points at the stopped
      // host.
      computer.host = createHost(hostOptions)
      computer.host.start()
    },
    async end() {
      // The host has to stop first, because the next two steps take away the store and the folder
      // it works on.
      await computer.host.stop()
      state.close()
      rmSync(folder, { recursive: true, force: true })
    },
  }
  computer.host.start()
  return computer
}

/** A phone at the other end of a relay that can lose what it carries. */
export class TestPhone {
  /** Everything pushed, in the order of the stream, without repeats. */
  readonly pushes: PushPayload[] = []
  /** While set, nothing that the phone sends arrives. */
  isUnheard = false
  readonly streamId = randomUUID()
  scope: SharedTaskScope | undefined
  /**
   * Numbered calls that the computer hasn't confirmed. Numbers only grow and a `Map` keeps
   * insertion order, so the first key is the lowest, which `open` relies on.
   */
  private readonly unacknowledged = new Map<number, DeviceLinkEnvelope>()
  private readonly answers = new Map<string, (payload: unknown) => void>()
  private readonly wakers = new Set<() => void>()
  private connection: { deliver: (envelope: DeviceLinkEnvelope) => void; close: () => void } | null = null
  private isReliable = false
  private computerStreamId = ''
  private nextSeq = 1
  /**
   * The computer's stream has been taken up to this number without a gap; the next to take is one
   * higher.
   */
  private delivered = 0
  private readonly pieces = new Map<number, string[]>()
  private readonly held = new Map<number, DeviceLinkEnvelope>()

  /** The computer's way in. */
  connect(): HostConnection {
    const envelopes = new Set<(envelope: DeviceLinkEnvelope) => void>()
    const closes = new Set<(code: number, reason: string) => void>()
    let isOpen = true
    const close = () => {
      if (!isOpen) return
      isOpen = false
      // Listeners hear of the end in a later turn, not in the middle of the call that closes.
      setImmediate(() => {
        for (const listener of closes) listener(1006, 'cut')
      })
    }
    this.connection = {
      close,
      deliver: (envelope) =>
        setImmediate(() => {
          // Checked on arrival, not on sending, so envelopes still under way when the connection
          // is cut are lost. Each listener gets its own clone and can't change what another one
          // sees.
          if (isOpen) for (const listener of envelopes) listener(structuredClone(envelope))
        }),
    }
    return {
      deviceId: 'computer',
      get isOpen() {
        return isOpen
      },
      send: (envelope) => {
        // Copied before the delay, so later changes by the sender don't show in what arrives.
        const copy = structuredClone(envelope)
        setImmediate(() => isOpen && this.receive(copy))
      },
      onEnvelope: (listener) => {
        envelopes.add(listener)
        // Lets `cut` look again: by now `connection` is the new one and the computer listens on
        // it.
        this.wake()
        return () => envelopes.delete(listener)
      },
      onClose: (listener) => {
        closes.add(listener)
        return () => closes.delete(listener)
      },
      close,
    }
  }

  /** Ends the connection; the computer comes back by itself. */
  async cut(): Promise<void> {
    const { connection } = this
    connection?.close()
    await this.until(() => this.connection !== connection)
  }

  async open(capabilities: string[] = ['reliable-transport-v1', 'reliable-link-confirm-v1']): Promise<void> {
    this.isReliable = false
    const id = randomUUID()
    const opening = { controllerName: 'Phone', protocolVersion: PROTOCOL_VERSION, appVersion: '1.0.0', capabilities }
    // Names the first number the computer will see: with calls 2 and 3 unconfirmed it is 2, with
    // none waiting it is the number of the next call.
    const [transportBaseSeq = this.nextSeq] = this.unacknowledged.keys()
    const transport = { transportStreamId: this.streamId, transportBaseSeq }
    const accept = (await this.request(id, 'link-open', { ...opening, ...transport })) as LinkAcceptPayload
    this.isReliable = accept.capabilities?.includes('reliable-transport-v1') ?? false
    if (!this.isReliable) return
    const { transportStreamId = '', transportBaseSeq: baseSeq = 1 } = accept
    // A new stream starts its own count, so half-collected pieces and held envelopes of the old
    // one would mix with it. On the same stream `delivered` stays, and repeats are recognised.
    if (transportStreamId !== this.computerStreamId) {
      this.computerStreamId = transportStreamId
      this.delivered = baseSeq - 1
      this.held.clear()
      this.pieces.clear()
    }
    this.write(makeTransportAck('computer', transportStreamId, this.delivered, id))
    // Calls lost with the last connection go out again under their old numbers.
    for (const [seq, envelope] of this.unacknowledged) this.writeFrames(envelope, seq)
  }

  /** A frame as it should not be. */
  sendRaw(envelope: object): void {
    this.write(envelope as DeviceLinkEnvelope)
  }

  /** Resolves to the result; a refusal is thrown with its code. */
  async invoke<Result = PlainRecord>(channel: string, ...args: unknown[]): Promise<Result> {
    const answer = (await this.request(randomUUID(), 'invoke', { channel, args })) as InvokeResultPayload
    if (!answer.ok) throw Object.assign(new Error(answer.error.message), { code: answer.error.code })
    return answer.result as Result
  }

  /** The first push that fits, now or later. */
  async pushed(fits: (push: { channel: string; payload: PlainRecord }) => boolean): Promise<PlainRecord> {
    // Searches from the oldest push on, and nothing here removes any, so asking twice with the
    // same test gives the same push.
    const find = () => this.pushes.find((push) => fits(push as { channel: string; payload: PlainRecord }))
    await this.until(() => find() !== undefined)
    return find()?.payload as PlainRecord
  }

  async until(isSo: () => boolean): Promise<void> {
    // Tests again only after a wake, and has no time limit: a condition that never comes true
    // leaves the caller waiting.
    while (!isSo()) await new Promise<void>((resolve) => this.wakers.add(resolve))
  }

  private request(id: string, kind: 'link-open' | 'invoke', payload: object): Promise<unknown> {
    // Registered before anything is sent, so the answer finds its resolver. Without an answer the
    // promise stays pending.
    const answer = new Promise((resolve) => this.answers.set(id, resolve))
    const envelope: DeviceLinkEnvelope = { v: PROTOCOL_VERSION, kind, id, payload }
    if (kind === 'invoke' && this.isReliable) {
      const seq = this.nextSeq++
      this.unacknowledged.set(seq, envelope)
      this.writeFrames(envelope, seq)
    } else this.write(envelope)
    return answer
  }

  private writeFrames(envelope: DeviceLinkEnvelope, seq: number): void {
    for (const frame of encodeReliableFrames(envelope, this.streamId, seq)) this.write(frame)
  }
  private write(envelope: DeviceLinkEnvelope): void {
    // Dropped without an error. A numbered call stays in `unacknowledged`, and a later reliable
    // `open` repeats it.
    if (this.isUnheard) return
    this.connection?.deliver({ ...envelope, src: 'phone', ...(this.scope && { sharedTask: this.scope }) })
  }

  private receive(envelope: DeviceLinkEnvelope): void {
    const ack = parseTransportAck(envelope)
    const frame = parseTransportPayload(envelope.payload)
    if (ack) {
      // One ack covers all numbers up to its own: with 2, 3 and 4 waiting, an ack of 3 leaves just
      // 4.
      for (const seq of [...this.unacknowledged.keys()]) if (seq <= ack.ackSeq) this.unacknowledged.delete(seq)
    } else if (frame) {
      const { seq, streamId, segment } = frame.meta
      const pieces = this.pieces.get(seq) ?? []
      pieces[segment?.index ?? 0] = frame.data
      this.pieces.set(seq, pieces)
      // Counts filled slots, since pieces may come in any order: if index 2 of 3 comes first,
      // `length` is already 3 but there is one key. A repeated piece refills its slot and isn't
      // counted twice.
      if (Object.keys(pieces).length < (segment?.total ?? 1)) return
      this.held.set(seq, { ...envelope, payload: decodeTransportJson(pieces.join('')) })
      // With `delivered` at 4, envelope 6 waits here; when 5 comes, both are taken in order. A
      // repeat of 4 is never reached, as the loop starts at 5.
      for (let next = this.held.get(this.delivered + 1); next; next = this.held.get(this.delivered + 1)) {
        this.delivered++
        this.take(next)
      }
      this.write(makeTransportAck('computer', streamId, this.delivered))
    } else this.take(envelope)
    this.wake()
  }

  private take({ kind, id, payload }: DeviceLinkEnvelope): void {
    if (kind === 'push') this.pushes.push(payload as PushPayload)
    else if (id) this.answers.get(id)?.(payload)
  }
  private wake(): void {
    // The set is emptied before anyone resumes, so a waiter whose condition still fails can
    // register for the next wake.
    const wakers = [...this.wakers]
    this.wakers.clear()
    for (const resolve of wakers) resolve()
  }
}
