/*
 * Runs one exchange between the phone and the computer for a plugin: a sign-in, a secret, a
 * connection or another input. The computer's start reply carries a sealed offer; it is opened,
 * matched against what the user was shown or turned into a sign-in, and the answer goes back
 * sealed under the same id. `assertCurrent` is asked again between waits, so that an exchange
 * which is no longer current stops before its next step. A failure after the start sends a cancel
 * for the id, and the key box is disposed of on success and failure alike.
 */
import {
  type PluginAuthorizationRequest,
  parsePluginAuthorizationOffer,
  parsePluginDeviceOffer,
} from 'tamber-shared/plugin-channel/authorization'
import {
  type PluginConnectionInput,
  type PluginConnectionPresentation,
  type PluginSecretPresentation,
  parsePluginConnectionInput,
  parsePluginConnectionOffer,
  parsePluginSecretInput,
  parsePluginSecretOffer,
} from 'tamber-shared/plugin-channel/entries'
import {
  type InputHandoffPicture,
  type InputHandoffPresentation,
  type InputHandoffSubmission,
  parseInputHandoffOffer,
  validateInputHandoffSubmissionForStep,
} from 'tamber-shared/plugin-channel/input-handoff'
import { oauthId, oauthPublicKey, type PluginOauthAction } from 'tamber-shared/plugin-channel/records'
import type { PluginOauthFlag } from 'tamber-shared/plugin-channel/requests'
import type { PluginOauthStarted } from 'tamber-shared/plugins'
import { TRANSIENT_REMOTE_MARKERS } from 'tamber-shared/remote-errors'
import { every, sleep } from '@/lib/clock'
import { CodedError, errorCode, errorMessage } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import { MobileOauthBox } from '../sealed-session/mobile-oauth-box'
import type { PluginOauthCrypto } from '../sealed-session/platform-crypto'
import type { PluginOauthSession } from '../sealed-session/plugin-oauth-session'

export type PluginAuthorizationKind = 'oauth' | 'secret' | 'connection' | 'input'
export type LoopbackRequest = Extract<PluginAuthorizationRequest, { kind: 'loopback' }>
export type LoopbackResult = { state: string; code: string } | { state: string; error: string }

export interface PluginAuthorizationOptions {
  crypto: PluginOauthCrypto
  action: PluginOauthAction
  kind: PluginAuthorizationKind
  invoke: PluginOauthSession['request']
  assertCurrent(): void
  /** Where the app's own services are; a sign-in page may lie on this machine only when they do. */
  home?: string
  /**
   * The presentations are what the app showed the user; they are compared with the offer before an
   * answer is made.
   */
  secretPresentation?: PluginSecretPresentation
  connectionPresentation?: PluginConnectionPresentation
  inputPresentation?: InputHandoffPresentation
  /**
   * These inputs are deleted from this object once the answer is sealed, so the same options can't
   * serve a second run.
   */
  inputSecret?: string
  inputConnection?: PluginConnectionInput
  inputSubmission?: InputHandoffSubmission
  /**
   * Used when the offer brings a picture; its result then takes the place of `inputSubmission`.
   */
  inputPicture?(picture: InputHandoffPicture): Promise<InputHandoffSubmission>
  /** Called once what was typed is sealed: nobody needs it any more. */
  clearInput(): void
  /**
   * Without it, a loopback sign-in fails with PLUGIN_OAUTH_UPDATE_REQUIRED.
   */
  receiveLoopback?(request: LoopbackRequest, expiresAt: number, signal: AbortSignal): Promise<LoopbackResult>
  /**
   * When left out, the app counts as being in the foreground.
   */
  isForeground?(): boolean
  /** Resolves when the app is before the user again, with the computer in reach. */
  pause(): Promise<void>
  /** Shows the user where the page leads, asks, and opens it. */
  showAuthorization(url: string, userCode: string | undefined, expiresAt: number): Promise<void>
}

/**
 * The start call sends these names as true: 'oauth' adds `{ deviceUserCode: true, authorizationV1:
 * true }`, 'secret' only `{ secretSubmission: true }`.
 */
const FLAGS: Record<PluginAuthorizationKind, readonly PluginOauthFlag[]> = {
  oauth: ['deviceUserCode', 'authorizationV1'],
  secret: ['secretSubmission'],
  connection: ['connectionSubmission'],
  input: ['inputHandoff'],
}
const STATUS_MS = 600
const FOREGROUND_MS = 200
const unavailable = () => new CodedError('OAUTH_BRIDGE_UNAVAILABLE')
/** The connection went, not the question: it can be answered again. */
const isUnsettledCall = (error: unknown) =>
  TRANSIENT_REMOTE_MARKERS.some((mark) => `${errorCode(error)} ${errorMessage(error)}`.includes(mark))
/**
 * Compares JSON text, in which the order of keys counts, so both sides have to come out of the
 * same parser first.
 */
const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/** Does one thing for a plugin: asks the computer what it needs, gets that from the user, and hands it over sealed. */
export async function runMobilePluginAuthorization(options: PluginAuthorizationOptions): Promise<void> {
  const { action, kind, invoke } = options
  const box = new MobileOauthBox(options.crypto)
  // Stays null until the start reply has passed its checks; before that there is no id to cancel.
  let startedId: string | null = null
  try {
    const flags = Object.fromEntries(FLAGS[kind].map((flag) => [flag, true as const]))
    const started = readStarted(await invoke({ op: 'start', publicKey: box.publicKey, ...action, ...flags }))
    startedId = started.id
    const offer = await box.open(started.publicKey, started.id, 'offer', started.box)
    options.assertCurrent()
    const answer = await answerTo(offer, options, started)
    await deliver(answer, options, started, box)
  } catch (error) {
    // Not awaited, and its own failure is dropped, so the caller gets the error that ended the
    // exchange.
    if (startedId) invoke({ op: 'cancel', id: startedId }).catch(() => undefined)
    throw error
  } finally {
    box.dispose()
  }
}

function readStarted(value: unknown): PluginOauthStarted {
  const started = asRecord(value)
  // The expiry must be a whole number because it is later compared with the clock; NaN would make
  // `>=` false for good and the waiting would have no end.
  const isStarted =
    oauthId(started?.id) && oauthPublicKey(started.publicKey) && Number.isSafeInteger(started.expiresAtMs)
  if (!isStarted) throw unavailable()
  return started as unknown as PluginOauthStarted
}

/** What the computer asked for must be what the user has seen. */
async function answerTo(offer: unknown, options: PluginAuthorizationOptions, started: PluginOauthStarted) {
  const { kind, inputSubmission, inputPicture } = options
  if (kind === 'secret') {
    const { state, presentation } = parsePluginSecretOffer(offer)
    // The app's presentation is put into the offer and parsed the same way, so that only a real
    // difference counts, not one that the parser evens out.
    if (
      !isSame(
        presentation,
        parsePluginSecretOffer({ ...asRecord(offer), presentation: options.secretPresentation }).presentation,
      )
    )
      throw unavailable()
    return { kind: 'secret-value', state, value: parsePluginSecretInput(options.inputSecret) }
  }
  if (kind === 'connection') {
    const { state, presentation } = parsePluginConnectionOffer(offer)
    if (
      !isSame(
        presentation,
        parsePluginConnectionOffer({ ...asRecord(offer), presentation: options.connectionPresentation }).presentation,
      )
    )
      throw unavailable()
    return { kind: 'connection-value', state, value: parsePluginConnectionInput(options.inputConnection) }
  }
  if (kind === 'input') {
    const { state, presentation, picture } = parseInputHandoffOffer(offer)
    const shown = options.inputPresentation
    // Another revision of the same request is stale too: what the user filled in belongs to the
    // one they saw. A missing presentation also ends here.
    if (presentation.requestId !== shown?.requestId || presentation.revision !== shown.revision)
      throw new CodedError('INPUT_HANDOFF_STALE')
    // The picture comes with the offer, so an answer to it can only be asked for now. The result
    // is checked against the step like a submission given beforehand.
    const submission = picture && inputPicture ? await inputPicture(picture) : inputSubmission
    if (!submission || !validateInputHandoffSubmissionForStep(presentation, submission)) throw unavailable()
    return { kind: 'input-value', state, submission }
  }
  return signIn(offer, options, started)
}

async function signIn(offer: unknown, options: PluginAuthorizationOptions, { id, expiresAtMs }: PluginOauthStarted) {
  const { home, showAuthorization } = options
  // This offer has a `state` of its own, which goes back in the answer; the other kinds of offer
  // wrap a `request`.
  if (asRecord(offer)?.kind === 'device') {
    const { authorizeUrl, state, userCode } = parsePluginDeviceOffer(offer, home)
    await showAuthorization(authorizeUrl, userCode, expiresAtMs)
    // Says only that the page was shown, not that the user has signed in.
    return { kind: 'device-opened', state }
  }
  const { request } = parsePluginAuthorizationOffer(offer, home)
  if (request.kind === 'loopback')
    return { kind: 'callback', ...(await receiveLoopback(request, options, id, expiresAtMs)) }
  const userCode = request.kind === 'device' ? request.userCode : undefined
  // The earlier end counts: with 1000 for the exchange and 800 for the request, the user gets
  // until 800; a request without an end gets 1000.
  await showAuthorization(request.url, userCode, Math.min(expiresAtMs, request.expiresAt ?? expiresAtMs))
  return { kind: 'opened' }
}

/** Waits for the page to send its answer to this phone, as long as the computer waits too. */
async function receiveLoopback(
  request: LoopbackRequest,
  options: PluginAuthorizationOptions,
  id: string,
  expiresAt: number,
): Promise<LoopbackResult> {
  const { assertCurrent, invoke } = options
  const isAway = () => options.isForeground?.() === false
  if (!options.receiveLoopback) throw new CodedError('PLUGIN_OAUTH_UPDATE_REQUIRED')
  const wait = new AbortController()
  let isAsking = false
  const stop = every(STATUS_MS, async () => {
    // A status call may take longer than the interval, so a new one waits for its end. While the
    // app is away none is sent.
    if (isAsking || isAway()) return
    isAsking = true
    try {
      const phase = asRecord(await invoke({ op: 'status', id }))?.phase
      // A reply without a phase ends the wait as well, since the computer then no longer vouches
      // for this sign-in.
      if (phase !== 'authorizing' && phase !== 'starting') wait.abort()
    } catch (error) {
      // A lost connection, or a failure while the app is away, leaves the wait running; the next
      // round asks again.
      if (!isAway() && !isUnsettledCall(error)) wait.abort()
    } finally {
      isAsking = false
    }
  })
  const check = () => {
    assertCurrent()
    if (Date.now() >= expiresAt) throw new CodedError('PLUGIN_OAUTH_CLOSED')
  }
  try {
    const result = await options.receiveLoopback(request, expiresAt, wait.signal)
    // The answer can arrive while the browser is still in front. It is held until the app is back,
    // and the expiry and `assertCurrent` are checked on each turn so that this can't go on past
    // the end.
    while (isAway()) {
      check()
      await sleep(FOREGROUND_MS)
    }
    check()
    return result
  } finally {
    stop()
    wait.abort()
  }
}

async function deliver(
  answer: object,
  options: PluginAuthorizationOptions,
  { id, publicKey, expiresAtMs }: PluginOauthStarted,
  box: MobileOauthBox,
): Promise<void> {
  const { assertCurrent, invoke, kind, pause } = options
  // A sign-in leads out of the app, and the connection may have gone meanwhile.
  if (kind === 'oauth') await pause()
  assertCurrent()
  // Sealed once, before the loop, so a repeated call carries the very same box. That is also why
  // the plain input can be dropped before anything is sent.
  const sealed = await box.seal(publicKey, id, 'callback', answer)
  options.clearInput()
  delete options.inputSecret
  delete options.inputConnection
  delete options.inputSubmission
  for (;;) {
    assertCurrent()
    try {
      // For a sign-in, a call that fails with a transient error waits in `pause` and is sent
      // again, until it is accepted, the time is up or `assertCurrent` throws. The other kinds get
      // one try.
      const reply = await invoke({ op: 'callback', id, box: sealed })
      if (asRecord(reply)?.accepted === true) return
      // Lands in the catch below and goes through the same test as a failed call.
      throw unavailable()
    } catch (error) {
      // The same answer to the same question: the computer takes it once.
      if (kind !== 'oauth' || !isUnsettledCall(error) || Date.now() >= expiresAtMs) throw error
      await pause()
    }
  }
}
