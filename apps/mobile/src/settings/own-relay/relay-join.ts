/*
 * Takes this phone from a link or an offer to a stored relay, publishing each step in one store.
 * look() and ask() put a link and the relay's info into the state, and join() needs both before it
 * does anything. A link with a code goes through pairing with the relay, one without goes through
 * the peer network alone, and both end in save(). Runs share one abort controller: a new run
 * aborts the one before, and an aborted run no longer changes what the screen shows.
 */
import type { RelayAccountOffer } from 'tamber-shared/own-relay/relay-account-offers'
import { createRelaySigningKey, type RelaySigningKey } from 'tamber-shared/own-relay/relay-certificates'
import type { RelayJoinLink } from 'tamber-shared/own-relay/relay-join-link'
import { getMobileAuthOwner, type MobileAuthOwner } from '@/auth/auth-owner'
import { mobileRelayAuthCrypto } from '@/device-link/client/self-hosted/relay-auth-crypto'
import { RelayJoinError } from '@/device-link/client/self-hosted/relay-join-error'
import {
  acceptRelayDeviceCert,
  createRelayJoinIdentity,
  fetchRelayInfo,
  type RelayInfo,
  submitRelayPairRequest,
  waitForRelayApproval,
} from '@/device-link/client/self-hosted/relay-pairing'
import { createRelayJoinFetch } from '@/device-link/own-relay/relay-join-fetch'
import { type JoinedRelay, saveSelfHostedRelay } from '@/device-link/own-relay/relay-settings'
import { ensureMobileSkeinIdentity } from '@/device-link/skein/identity/identity'
import { clearRelayJoinIntent } from '@/invitations/relay-join'
import { errorCode } from '@/lib/coded-error'
import { createStore } from '@/lib/store'
import { type ChatRequest, requestRelayAccountInvite } from './account-invite'
import { type JoinErrorCode, joinErrorCode, mayJoinAgain, RelayAccountJoinError } from './join-errors'
import { joinMobileSkeinNetwork, prepareMobileSkeinPairing } from './skein-pairing'

const INFO_TIMEOUT_MS = 8_000
const PAIR_TIMEOUT_MS = 12_000
const APPROVAL_POLL_TIMEOUT_MS = 35_000
const PLATFORM = 'android'

/**
 * In the failed state, `retry` names the step that retry() repeats: 'request' asks for the
 * invitation again, 'join' looks at the relay or joins again, and null offers nothing.
 */
export type RelayJoinStatus =
  | { kind: 'idle' }
  | { kind: 'requesting' }
  | { kind: 'submitting'; info: RelayInfo }
  | { kind: 'waiting'; info: RelayInfo; verifyCode: string }
  /** `withoutNetwork`: the link promised an encrypted network, which did not take this phone in. */
  | { kind: 'joined'; info: RelayInfo; withoutNetwork?: boolean }
  | { kind: 'failed'; info: RelayInfo | null; code: JoinErrorCode; retry: 'request' | 'join' | null }

export interface RelayJoinState {
  status: RelayJoinStatus
  link: RelayJoinLink | null
  offer: RelayAccountOffer | null
  /** What the relay says of itself, once it has answered. */
  info: RelayInfo | null
}
/** Who joins. */
export interface JoiningPhone {
  userId: string
  deviceId: string | null
  deviceName: string
  appVersion: string
  getAccessToken: () => Promise<string | null>
  chatRequest: ChatRequest
}
/**
 * What one press of join works with, fixed at its start so that every later step uses the same
 * link, account and device id. Only isFiled changes on the way.
 */
interface Attempt {
  link: RelayJoinLink
  info: RelayInfo
  owner: MobileAuthOwner
  deviceId: string
  signal: AbortSignal
  /** The relay's owner has been asked to let this phone in. */
  isFiled: boolean
}

const NOTHING: RelayJoinState = { status: { kind: 'idle' }, link: null, offer: null, info: null }

/** How this phone becomes a member of a relay: it looks at the relay, and joins only when the user says so. */
export class RelayJoin {
  readonly state = createStore(NOTHING)
  private readonly phone: () => JoiningPhone
  /**
   * Replaced by begin() for each run. The first one belongs to no run, so stop() can be called
   * before anything has started.
   */
  private running = new AbortController()
  /** Its public half went with the request for an invitation. */
  private invitedKey: RelaySigningKey | null = null

  constructor(phone: () => JoiningPhone) {
    this.phone = phone
  }

  /** Ends what runs; nothing of it reaches the screen or the storage any more. */
  stop = (): void => this.running.abort()

  /**
   * The key has to go with the state: it belongs to the invitation that is being forgotten, and a
   * later join would otherwise sign with it.
   */
  reset = (): void => {
    this.stop()
    this.invitedKey = null
    this.state.set(NOTHING)
  }

  /**
   * The caller must keep the returned signal in a variable: `this.running` may belong to a newer
   * run by the time an await returns.
   */
  private begin(): AbortSignal {
    this.stop()
    this.running = new AbortController()
    return this.running.signal
  }

  /**
   * Replaces the status and keeps whatever `rest` leaves out. So a failed join still has its link,
   * offer and info in the state for retry().
   */
  private show(status: RelayJoinStatus, rest: Partial<RelayJoinState> = {}): void {
    this.state.set((state) => ({ ...state, ...rest, status }))
  }

  /** Asks the relay for its name. The question carries nothing of the account or the phone. */
  async look(link: RelayJoinLink): Promise<void> {
    // Clearing the info matters as much as setting the link: until the new relay has answered,
    // join() finds no info and returns, so it can't pair a new link with the old relay's id.
    const signal = this.begin()
    this.show({ kind: 'idle' }, { link, info: null })
    try {
      const info = await fetchRelayInfo(createRelayJoinFetch(INFO_TIMEOUT_MS), link.baseUrl, signal)
      if (!signal.aborted) this.show({ kind: 'idle' }, { info })
    } catch (error) {
      // The info is still null here, so the 'join' retry leads back to look() and not to join().
      if (!signal.aborted) this.show({ kind: 'failed', info: null, code: joinErrorCode(error), retry: 'join' })
    }
  }

  /** Has the computer that offers the relay invite this phone. */
  async ask(offer: RelayAccountOffer): Promise<void> {
    const signal = this.begin()
    const { deviceId, deviceName, chatRequest: request } = this.phone()
    this.show({ kind: 'requesting' }, { offer, link: null, info: null })
    try {
      // Thrown inside the try so that a missing id ends in the failed state with a retry, like any
      // other failure of the request.
      if (!deviceId) throw new Error('This phone has no id yet')
      const info = await this.findOffered(offer, signal)
      // Made only after the relay has answered. The invitation gets the public half; the key
      // itself stays in memory for join().
      const key = createRelaySigningKey(mobileRelayAuthCrypto)
      const { publicKey } = key
      const phone = { deviceId, deviceName, platform: PLATFORM, publicKey }
      const link = await requestRelayAccountInvite({ request, offer, ...phone, signal })
      // Checked before the key is kept, so that a run that was replaced can't overwrite the key of
      // the newer one.
      if (signal.aborted) return
      this.invitedKey = key
      this.show({ kind: 'idle' }, { link, info })
    } catch (error) {
      if (!signal.aborted) this.show({ kind: 'failed', info: null, code: joinErrorCode(error), retry: 'request' })
    }
  }

  private async findOffered({ baseUrl, kind }: RelayAccountOffer, signal: AbortSignal): Promise<RelayInfo> {
    try {
      return await fetchRelayInfo(createRelayJoinFetch(INFO_TIMEOUT_MS), baseUrl, signal)
    } catch (error) {
      // A relay on somebody's own computer is away with that computer.
      if (kind === 'host' && errorCode(error) === 'UNREACHABLE') throw new RelayAccountJoinError('OWNER_UNAVAILABLE')
      throw error
    }
  }

  /** What the failed state offers. */
  retry = (): Promise<void> | void => {
    // A failed look left no info, so 'join' looks again; a failed join still has its info, so
    // 'join' joins again. In any other state nothing happens.
    const { status, offer, link, info } = this.state.get()
    if (status.kind !== 'failed') return
    if (status.retry === 'request' && offer) return this.ask(offer)
    if (status.retry === 'join' && link) return info ? this.join() : this.look(link)
  }

  join = async (): Promise<void> => {
    const { link, info } = this.state.get()
    if (!link || !info) return
    // The account is remembered here, before the first await. The network steps compare it with
    // the current one and give up when the user has changed accounts meanwhile.
    const owner = getMobileAuthOwner()
    const { userId, deviceId } = this.phone()
    if (!owner.accountKey || owner.switching || !userId || !deviceId)
      return this.show({ kind: 'failed', info, code: 'FAILED', retry: 'join' })
    const signal = this.begin()
    const attempt: Attempt = { link, info, owner, deviceId, signal, isFiled: false }
    this.show({ kind: 'submitting', info })
    try {
      // The result carries the info to show, and from pair() also whether the network was left
      // out. joinNetwork() may return the info under the offer's name.
      const joined = link.code ? await this.pair(attempt) : await this.joinNetwork(attempt)
      if (!signal.aborted) this.show({ kind: 'joined', ...joined })
    } catch (error) {
      if (signal.aborted) return
      const code = joinErrorCode(error)
      // Once the owner has been asked, no retry is offered, whatever the code is. Before that,
      // mayJoinAgain() decides by the code.
      this.show({ kind: 'failed', info, code, retry: !attempt.isFiled && mayJoinAgain(code) ? 'join' : null })
    }
  }

  /** From here on the relay's owner decides. */
  private wait(attempt: Attempt, verifyCode: string): void {
    attempt.isFiled = true
    clearRelayJoinIntent()
    if (!attempt.signal.aborted) this.show({ kind: 'waiting', info: attempt.info, verifyCode })
  }

  private async pair(attempt: Attempt) {
    // The network is asked before the relay's pair request goes out, so its answer is at hand when
    // the approved relay is saved. Only the relay's own approval is waited for here; the network's
    // membership may still be pending.
    const { link, info, owner, deviceId, signal } = attempt
    const { userId: accountUserId, deviceName, appVersion, getAccessToken } = this.phone()
    const { relayId, name } = info
    const crypto = mobileRelayAuthCrypto
    // A link that came from ask() must use the key whose public half went with that request. For
    // any other link no key is handed over.
    const identity = createRelayJoinIdentity(crypto, link, relayId, deviceId, this.invitedKey ?? undefined)
    const { seed, publicKey, proof } = identity
    // The seed and the public key go together so that askNetwork() can check that its engine signs
    // with the very key the relay is told about.
    const network = { owner, link, relayId, deviceId, seed, signingKey: publicKey, name: deviceName, signal }
    const { skein, withoutNetwork } = await prepareMobileSkeinPairing(network)
    const phone = { deviceId, deviceName, platform: PLATFORM, appVersion, accountUserId, publicKey, proof }
    const ticket = await submitRelayPairRequest(createRelayJoinFetch(PAIR_TIMEOUT_MS), link, phone, signal)
    this.wait(attempt, ticket.verifyCode)
    const { credential, cert } = await waitForRelayApproval(
      createRelayJoinFetch(APPROVAL_POLL_TIMEOUT_MS),
      link,
      ticket,
      { signal },
    )
    // Must come before save(): if it throws, neither the credential nor the seed is stored.
    acceptRelayDeviceCert(crypto, link, { relayId, deviceId, publicKey, cert })
    const { baseUrl, ownerPublicKey } = link
    await save({ owner, relayId, name, baseUrl, deviceId, ownerPublicKey, credential, seed, ...(skein && { skein }) })
    // The owner's word for the relay counts for its network: the phone takes its place there when it can.
    if (skein) ensureMobileSkeinIdentity({ deviceId, deviceName, getAccessToken }).catch(() => undefined)
    return { info, withoutNetwork }
  }

  /** For a relay that lets in through its peer network alone. */
  private async joinNetwork(attempt: Attempt) {
    const { link, info, owner, deviceId, signal } = attempt
    // An offer's name is preferred to the one the relay gives itself, and its sharer is stored as
    // the owner's name. Without an offer the relay's own name is used and the owner's name is
    // null.
    const { offer } = this.state.get()
    const { seed } = this.invitedKey ?? createRelaySigningKey(mobileRelayAuthCrypto)
    const name = offer?.name ?? info.name
    // Returns only after the owner has approved. Meanwhile onWaiting moves the screen to the
    // digits and marks the attempt as filed.
    const skein = await joinMobileSkeinNetwork({
      ...{ owner, link, deviceId, seed, name: this.phone().deviceName, signal },
      onWaiting: (verifyCode) => this.wait(attempt, verifyCode),
    })
    const { baseUrl, ownerPublicKey, relayId = info.relayId } = link
    const shared = { ownerName: offer?.sharedBy ?? null }
    await save({ owner, relayId, name, baseUrl, deviceId, ownerPublicKey, credential: '', seed, skein, shared })
    return { info: { ...info, name } }
  }
}

/**
 * Whatever goes wrong in storage comes out as SAVE_FAILED. Both callers get here after the owner's
 * approval, so join() then offers no retry.
 */
async function save(relay: JoinedRelay): Promise<void> {
  try {
    await saveSelfHostedRelay(relay)
  } catch {
    throw new RelayJoinError('SAVE_FAILED', 'the relay could not be stored')
  }
}
