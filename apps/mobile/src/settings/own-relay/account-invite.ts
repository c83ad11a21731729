/*
 * Asks the computer that owns a relay for a join link, with one preference of the account as the
 * meeting place. The phone writes a request under its device id, then polls the same preference
 * until an entry with its requestId holds a final answer, and compares the link's key with the
 * offer's. Both the request and its removal go through editJoinBoard, which reads, changes and
 * posts the board at the revision it has read. The request is taken back however the wait ends.
 */
import { CHAT_PATHS } from 'tamber-shared/chat'
import {
  parseRelayAccountJoinBoard,
  RELAY_ACCOUNT_ACK_WAIT_MS,
  RELAY_ACCOUNT_INVITE_WAIT_MS,
  RELAY_JOIN_PREFERENCE,
  type RelayAccountInvite,
  type RelayAccountJoinBoard,
  type RelayAccountOffer,
  serializeRelayAccountJoinBoard,
} from 'tamber-shared/own-relay/relay-account-offers'
import { parseRelayJoinLink, type RelayJoinLink } from 'tamber-shared/own-relay/relay-join-link'
import type { ChatRequest } from '@/chat/client/chat-service'
import { type Clock, sleep, systemClock } from '@/lib/clock'
import { CodedError, errorCode } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import { retry } from '@/lib/retry'
import { randomUuid } from '@/platform/device/crypto'
import { RelayAccountJoinError } from './join-errors'

export type { ChatRequest }

const WRITE_ATTEMPTS = 4
const POLL_MS = 2_000
const MAX_DEVICE_NAME = 128
const UNNAMED_DEVICE = 'Zephyn'

export interface InviteRequest {
  request: ChatRequest
  offer: RelayAccountOffer
  deviceId: string
  deviceName: string
  platform: string
  /** Of the key with which this phone will join. */
  publicKey: string
  signal: AbortSignal
  clock?: Clock
}

/** One of the account's own records at the chat service, as it stands there now. */
export async function readAccountPreference(request: ChatRequest, key: string, signal?: AbortSignal) {
  const entries = await request(CHAT_PATHS.preferences(key), 'GET', undefined, undefined, signal)
  const entry = Array.isArray(entries) ? entries.map(asRecord).find((one) => one?.key === key) : null
  // A preference that does not exist yet reads as null at revision 0, and that 0 is then what the
  // first write expects.
  return { value: entry?.value ?? null, revision: typeof entry?.revision === 'number' ? entry.revision : 0 }
}

/** Devices of the account write the board at the same time: who comes second reads it again. */
function editJoinBoard(request: ChatRequest, clock: Clock, change: (board: RelayAccountJoinBoard) => boolean) {
  const key = RELAY_JOIN_PREFERENCE
  const edit = async () => {
    const { value, revision } = await readAccountPreference(request, key)
    const board = parseRelayAccountJoinBoard(value, clock.now())
    // A change that returns false ends here without a write, so a tidy-up that finds nothing of
    // its own does not move the revision for others.
    if (!change(board)) return
    const operationId = `relay.${randomUuid()}`
    const next = serializeRelayAccountJoinBoard(board)
    await request('/preferences', 'POST', { operationId, key, expectedRevision: revision, value: next })
  }
  const shouldRetry = (error: unknown) => errorCode(error) === 'REVISION_CONFLICT'
  // Only a conflict leads to another attempt, at once and at most four in all. Each begins with a
  // new read, so the change may run several times, on a different board each time.
  return retry(edit, { attempts: WRITE_ATTEMPTS, delayMs: () => 0, shouldRetry, clock })
}

/** Has the computer that offers a relay invite this phone. Both meet on a board that only the account can read. */
export async function requestRelayAccountInvite(invite: InviteRequest): Promise<RelayJoinLink> {
  const { request, offer, deviceId, deviceName, platform, publicKey, clock = systemClock } = invite
  const { relayId, ownerDeviceId } = offer
  const requestId = randomUuid()
  const name = deviceName.slice(0, MAX_DEVICE_NAME) || UNNAMED_DEVICE
  try {
    await editJoinBoard(request, clock, (board) => {
      const createdAt = clock.now()
      const asked = { requestId, deviceId, deviceName: name, platform, relayId, ownerDeviceId, publicKey, createdAt }
      // A device has one place on the board: a new request replaces its older one, and the invite
      // that answered the older one goes too.
      board.requests[deviceId] = asked
      delete board.invites[deviceId]
      return true
    })
  } catch {
    // Whatever made the first write fail, lost conflicts or the network, the caller sees this one
    // error.
    throw new RelayAccountJoinError('ACCOUNT_DIRECTORY_UNAVAILABLE')
  }
  const answer = await waitForInvite(invite, requestId, clock).finally(() => {
    const tidyUp = (board: RelayAccountJoinBoard) => {
      // Only entries with this requestId are removed, as a later request from the same phone may
      // have taken the place by now.
      const ours = [board.requests, board.invites].filter((entries) => entries[deviceId]?.requestId === requestId)
      for (const entries of ours) delete entries[deviceId]
      return ours.length > 0
    }
    // Not awaited, so the answer is not held up, and a failure here does not replace it. No signal
    // is passed: after an abort, the removal still has to run.
    editJoinBoard(request, clock, tidyUp).catch(() => undefined)
  })
  const link = 'link' in answer ? parseRelayJoinLink(answer.link) : null
  // An answer with an error has no link, so its key is undefined and fails here as well, just like
  // a link that belongs to another owner's key.
  if (link?.ownerPublicKey !== offer.ownerPublicKey) throw new RelayAccountJoinError('RELAY_UNAVAILABLE')
  return link
}

async function waitForInvite(
  { request, deviceId, signal }: InviteRequest,
  requestId: string,
  clock: Clock,
): Promise<RelayAccountInvite> {
  const assertWanted = () => {
    if (signal.aborted) throw new CodedError('ABORTED', 'aborted')
  }
  const startedAt = clock.now()
  // The limit starts as the short wait for a sign of life and becomes the wait for the invite once
  // a pending entry is seen. Both count from startedAt, not from that entry. The check comes
  // before the sleep, so the last look can fall somewhat after the limit.
  for (let limitMs = RELAY_ACCOUNT_ACK_WAIT_MS; clock.now() - startedAt <= limitMs; ) {
    await sleep(POLL_MS, clock, signal)
    assertWanted()
    // A failed read counts as a look that found nothing, and the next one follows after the pause.
    // The same catch hides an abort, which is why the signal is checked again right after it.
    const board = await readAccountPreference(request, RELAY_JOIN_PREFERENCE, signal).catch(() => null)
    assertWanted()
    const invite = board && parseRelayAccountJoinBoard(board.value, clock.now()).invites[deviceId]
    if (invite?.requestId !== requestId) continue
    if (!('pending' in invite)) return invite
    limitMs = RELAY_ACCOUNT_INVITE_WAIT_MS
  }
  throw new RelayAccountJoinError('OWNER_UNAVAILABLE')
}
