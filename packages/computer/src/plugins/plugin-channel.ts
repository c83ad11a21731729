/*
 * Runs sealed conversations between a phone and this computer, through which a plugin's needs and
 * settings are answered. A phone may ask for the computer's identity, then sends a hello to open a
 * conversation about one action, and after that exchanges sealed boxes. Inside a conversation,
 * start opens a flow with keys of its own, and the user's answer arrives in a second box sealed
 * for that flow. Conversations and flows live in memory and lapse after a set time, while the
 * identity key is kept in the store.
 */
import { randomBytes } from '@noble/hashes/utils.js'
import { encodeBase64Url } from 'tamber-shared/base64url'
import type { PlainRecord } from 'tamber-shared/is-record'
import {
  type PluginOauthHelloReply,
  type PluginOauthPeerIdentity,
  parsePluginOauthHello,
  pluginOauthTranscript,
} from 'tamber-shared/plugin-channel/greeting'
import {
  oauthExact,
  PLUGIN_OAUTH_CHANNEL,
  PLUGIN_OAUTH_TTL_MS,
  type PluginOauthAction,
} from 'tamber-shared/plugin-channel/records'
import {
  type PluginOauthFlag,
  type PluginOauthRequest,
  parsePluginOauthRequest,
} from 'tamber-shared/plugin-channel/requests'
import { PLUGIN_OAUTH_SESSION_LABEL_PREFIX, type PluginOauthStarted } from 'tamber-shared/plugins'
import { fields } from '../channels/arguments.ts'
import { serve } from '../channels/channel.ts'
import type { Desktop } from '../desktop.ts'
import { invalidRequest, unknownId } from '../refusal.ts'
import { newSigningKey, readSigningKey, SealedBoxes } from './sealed-boxes.ts'

const IDENTITY = 'plugin identity'
const IDENTITY_MS = 60_000

/** Something that a plugin or an agent needs of the user, as long as the phone may give it. */
export interface PluginNeed {
  wispId: string
  /** Only phones that say so can handle it. */
  flag: PluginOauthFlag
  /** What the phone shows; `state` comes back with the answer. */
  offer: (state: string) => object | Promise<object>
  /** Of something that no task asks for; with a task, its request says which revision stands. */
  revision?: number
  /** Throws for an answer that is none. */
  accept: (answer: unknown, state: string) => void | Promise<void>
}

interface Conversation {
  boxes: SealedBoxes
  phoneId: string
  action: PluginOauthAction
  expiresAtMs: number
}
interface Flow {
  /**
   * Separate from the boxes of the conversation, so the answer stays sealed within the already
   * opened request.
   */
  boxes: SealedBoxes
  need: PluginNeed
  state: string
  phase: 'authorizing' | 'done'
  expiresAtMs: number
  /**
   * The box that was taken as the answer, kept to tell a repeat from a different answer; null
   * while none stands.
   */
  answered: string | null
}

/**
 * The space ends the request id, which drop relies on to find all steps of a request.
 */
const keyOf = ({ requestId, actionId }: Pick<PluginOauthAction, 'requestId' | 'actionId'>) => `${requestId} ${actionId}`

/** What plugins wait for, by the request and the step that asks for it. */
export class PluginNeeds {
  private readonly needs = new Map<string, PluginNeed>()

  add(requestId: string, actionId: string, need: PluginNeed): void {
    // A second need for the same request and step replaces the first.
    this.needs.set(keyOf({ requestId, actionId }), need)
  }
  find(action: PluginOauthAction): PluginNeed | null {
    return this.needs.get(keyOf(action)) ?? null
  }
  drop(requestId: string): void {
    // The space in the prefix keeps "r1" from also dropping the needs of "r12".
    for (const key of this.needs.keys()) if (key.startsWith(`${requestId} `)) this.needs.delete(key)
  }
}

/** The computer's end of the conversations that nobody between it and the phone can read. */
export function pluginChannels(desktop: Desktop) {
  const { store, options, interactions, pluginNeeds, pluginSettings } = desktop
  const { clock, deviceId, accountId } = options
  // New each time the channels are set up, so a phone can notice that earlier conversations are
  // gone.
  const bootId = globalThis.crypto.randomUUID()
  const conversations = new Map<string, Conversation>()
  const flows = new Map<string, Flow>()

  function identityKey() {
    // The key is made on first use and kept, so the public key stays the same across restarts.
    const kept = store.value<string | null>(IDENTITY, null) ?? newSigningKey()
    store.setValue(IDENTITY, kept)
    return readSigningKey(kept)
  }
  function identity(): PluginOauthPeerIdentity {
    const observedAtMs = clock.now()
    return {
      ...{ version: 1, publicKey: identityKey().publicKey, bootId, realm: 'cn', deviceId },
      ...{ membershipId: accountId, observedAtMs, expiresAtMs: observedAtMs + IDENTITY_MS },
    }
  }
  /** The need behind an action, if the request still is as the phone saw it. */
  function needOf(action: PluginOauthAction): PluginNeed {
    const need = pluginNeeds.find(action)
    // A need with its own revision is checked against that, others against the request's current
    // one. A phone that saw revision 3 is refused once the request stands at 4.
    const revision = need?.revision ?? interactions.revisionOf(action.requestId)
    if (!need || revision !== action.expectedRevision) throw unknownId('request')
    return need
  }

  function greet(value: unknown, phoneId: string): PluginOauthHelloReply {
    const hello = parsePluginOauthHello(value)
    // Settings pages are tried first, as they have no need behind them. An action that fits
    // neither throws here, before any conversation is stored.
    const wispId = pluginSettings.pluginOf(hello.action) ?? needOf(hello.action).wispId
    const id = globalThis.crypto.randomUUID()
    const boxes = new SealedBoxes(hello.publicKey, `${PLUGIN_OAUTH_SESSION_LABEL_PREFIX}${id}`)
    const expiresAtMs = clock.now() + PLUGIN_OAUTH_TTL_MS
    conversations.set(id, { boxes, phoneId, action: hello.action, expiresAtMs })
    const reply = { version: 3 as const, id, publicKey: boxes.publicKey, bootId, wispId, expiresAtMs }
    // The signature covers the hello, the reply, the identity and the phone id together, so a
    // changed key or id in the reply no longer matches it. The signature itself is added
    // afterwards and is not part of the transcript.
    const transcript = pluginOauthTranscript(hello, reply, identity(), phoneId)
    return { ...reply, signature: identityKey().sign(transcript) }
  }

  async function exchange(request: PlainRecord, phoneId: string): Promise<{ box: string }> {
    const { id, box } = oauthExact(request, ['op', 'id', 'box'])
    const conversation = conversations.get(String(id))
    // A conversation belongs to the phone that opened it; another phone gets the same refusal as
    // for an expired or unknown id.
    const isOpen = conversation?.phoneId === phoneId && conversation.expiresAtMs > clock.now()
    if (!isOpen || typeof box !== 'string') throw unknownId('conversation')
    // Opened outside the try, so a box that cannot be opened fails as a plain error: there is no
    // nonce yet to reply with.
    const said = oauthExact(conversation.boxes.open(box), ['nonce', 'request'])
    try {
      const asked = parsePluginOauthRequest(said.request)
      if (!asked) throw invalidRequest('Unknown request')
      // Steps that return nothing, such as cancel, are told as null. The nonce goes back with each
      // reply so that the phone can match it to its question.
      const result = (await answer(asked, conversation)) ?? null
      return { box: conversation.boxes.seal({ nonce: said.nonce, ok: true, result }) }
    } catch {
      // The reason could tell what was typed.
      return { box: conversation.boxes.seal({ nonce: said.nonce, ok: false }) }
    }
  }

  async function answer(request: PluginOauthRequest, { action }: Conversation): Promise<unknown> {
    if (request.op === 'capabilities') return { version: 1 }
    if (request.op === 'start') return start(request, action)
    if (request.op === 'settings') {
      // A page's conversation is about that page alone.
      if (request.id !== action.requestId) throw unknownId('page')
      return pluginSettings.answer(request.id, request.command)
    }
    const flow = flows.get(request.id)
    // A flow is over at the very moment of its expiry, even for a status request.
    if (!flow || flow.expiresAtMs <= clock.now()) throw unknownId('flow')
    if (request.op === 'status') return { phase: flow.phase }
    if (request.op === 'cancel') return void flows.delete(request.id)
    // Sending the same box again is accepted without calling accept a second time, so a phone that
    // lost the reply can repeat itself. A different box is refused once an answer stands.
    if (flow.answered !== request.box) {
      if (flow.answered) throw invalidRequest('It was answered already')
      // Set before the wait, so a different answer that arrives meanwhile is refused.
      flow.answered = request.box
      try {
        await flow.need.accept(flow.boxes.open(request.box), flow.state)
      } catch (error) {
        // A rejected answer frees the flow, and the user can try again until it expires.
        flow.answered = null
        throw error
      }
      flow.phase = 'done'
    }
    return { accepted: true }
  }

  async function start(
    request: Extract<PluginOauthRequest, { op: 'start' }>,
    { requestId, actionId, expectedRevision }: PluginOauthAction,
  ): Promise<PluginOauthStarted> {
    const isSame =
      request.requestId === requestId && request.actionId === actionId && request.expectedRevision === expectedRevision
    // Checks the revision again, since the request may have changed after the hello.
    const need = needOf(request)
    // The start must name the very action of the conversation, and the phone must declare the flag
    // of the need, or it would be offered something it cannot handle.
    if (!isSame || request[need.flag] !== true) throw invalidRequest('This conversation is about something else')
    const id = globalThis.crypto.randomUUID()
    const boxes = new SealedBoxes(request.publicKey, id)
    // Goes out with the offer and is handed to accept later, so that the need can tie the answer
    // to this flow.
    const state = encodeBase64Url(randomBytes(32))
    const expiresAtMs = clock.now() + PLUGIN_OAUTH_TTL_MS
    // Waits for the offer before the flow is stored, so an offer that fails leaves no flow behind.
    // The expiry was fixed earlier, so a slow offer uses up part of the time.
    const box = boxes.seal(await need.offer(state))
    flows.set(id, { boxes, need, state, phase: 'authorizing', expiresAtMs, answered: null })
    return { id, publicKey: boxes.publicKey, box, expiresAtMs }
  }

  return [
    serve<unknown[], unknown>(PLUGIN_OAUTH_CHANNEL, ([value], { phoneId, guest }) => {
      const request = fields(value)
      // Guests are turned away before any step, including the one that only reads the identity.
      if (guest) throw unknownId('request')
      if (request.op === 'identity') return identity()
      // Whatever is not a hello is treated as an exchange, which checks the exact fields itself.
      return request.op === 'hello' ? greet(request, phoneId) : exchange(request, phoneId)
    }),
  ]
}
