/*
 * Signs in to a cloud account, writes the relay's offer into its preferences and then keeps
 * looking at the join board there, answering requests meant for this computer. Reads and writes of
 * both records go through edit. Signing in comes first, because it sets the token that later calls
 * carry.
 */
import { randomUUID } from 'node:crypto'
import { CHAT_PATHS } from 'tamber-shared/chat'
import { type Clock, systemClock } from 'tamber-shared/clock'
import { isRecord } from 'tamber-shared/is-record'
import {
  parseRelayAccountJoinBoard,
  RELAY_ACCOUNT_JOIN_TTL_MS,
  RELAY_JOIN_PREFERENCE,
  RELAY_OFFERS_PREFERENCE,
  serializeRelayAccountJoinBoard,
  withRelayAccountOffer,
} from 'tamber-shared/own-relay/relay-account-offers'
import { parseRelayJoinLink } from 'tamber-shared/own-relay/relay-join-link'

const LOOK_MS = 1_000

export interface AccountOfferOptions {
  /** The cloud in which the relay's owner has their account. */
  cloud: string
  username: string
  password: string
  deviceName: string
  relay: { relayId: string; name: string }
  createJoinLink: () => Promise<string>
  clock?: Clock
}

/** The owner's computer offers the relay to their other devices, and invites those that ask for it, as long as it runs. */
export async function offerToAccount(options: AccountOfferOptions): Promise<void> {
  const { cloud, username, password, deviceName, relay, createJoinLink, clock = systemClock } = options
  // New for each call, so requests addressed to an earlier run carry another owner id and are left
  // alone.
  const deviceId = randomUUID()
  let accessToken = ''

  async function ask(path: string, body?: object): Promise<unknown> {
    const headers = { 'content-type': 'application/json', authorization: `Bearer ${accessToken}` }
    const response = await fetch(cloud + path, { headers, ...(body && { method: 'POST', body: JSON.stringify(body) }) })
    if (!response.ok) throw new Error(`The cloud refused ${path}: ${response.status}`)
    return response.json()
  }
  async function signIn(): Promise<void> {
    const answer = await ask('/api/auth/password/login', { username, password, deviceId })
    accessToken = isRecord(answer) ? String(answer.accessToken) : ''
  }
  /** Writes what `change` makes of the record; nothing when it makes nothing. */
  async function edit(key: string, change: (value: unknown) => Promise<object | null>): Promise<void> {
    const entries = await ask(`/v1${CHAT_PATHS.preferences(key)}`)
    const entry = Array.isArray(entries) ? entries.find((one) => isRecord(one) && one.key === key) : null
    const value = await change(entry?.value ?? null)
    const operationId = `relay.${randomUUID()}`
    // Sends the revision that was read, so the cloud can refuse the write if the record has
    // changed since; 0 goes along when there is no entry yet.
    if (value) await ask('/v1/preferences', { operationId, key, expectedRevision: entry?.revision ?? 0, value })
  }

  const answerRequests = () =>
    edit(RELAY_JOIN_PREFERENCE, async (value) => {
      const board = parseRelayAccountJoinBoard(value, clock.now())
      // A request stays open until its device's invite carries the same requestId. A device that
      // asks again under a new id is answered anew, and an answered request is not answered twice.
      const open = Object.values(board.requests).filter(
        (request) =>
          request.ownerDeviceId === deviceId && board.invites[request.deviceId]?.requestId !== request.requestId,
      )
      for (const { requestId, relayId, deviceId: asking } of open) {
        const invite = { requestId, relayId, expiresAt: clock.now() + RELAY_ACCOUNT_JOIN_TTL_MS }
        const isOurs = relayId === relay.relayId
        // A request for another relay gets an error as its answer; without one it would stay open
        // and come up again at each look.
        board.invites[asking] = isOurs
          ? { ...invite, link: await createJoinLink() }
          : { ...invite, error: 'RELAY_UNAVAILABLE' }
      }
      // Null keeps a look that found nothing from writing to the cloud.
      return open.length > 0 ? serializeRelayAccountJoinBoard(board) : null
    })
  const look = async () => {
    // Somebody else wrote in between, or the token has lapsed: the next look finds out.
    await answerRequests().catch(() => signIn().catch(() => undefined))
    // Set after the answers are done, so two looks never overlap, however slow the cloud is.
    clock.setTimeout(look, LOOK_MS)
  }

  await signIn()
  // This link is made only to read the address and the owner's key from it; the rest of it stays
  // out of the offer.
  const link = parseRelayJoinLink(await createJoinLink())
  if (!link) throw new Error('The relay made no link')
  const { baseUrl, ownerPublicKey } = link
  const { relayId, name } = relay
  const offer = { relayId, name, ownerDeviceName: deviceName, baseUrl, ownerPublicKey, kind: 'host' as const }
  await edit(RELAY_OFFERS_PREFERENCE, async (value) => withRelayAccountOffer(value, deviceId, offer, clock.now()))
  // Not awaited: the caller gets its promise back once the offer is written, while the looking
  // goes on.
  void look()
}
