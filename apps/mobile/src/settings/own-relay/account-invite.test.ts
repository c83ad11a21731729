/*
 * Plays both sides of an invitation: the real request runs against a board in memory, and a
 * ManualClock moves its waits. startAccount hands back the clock, the outcome as text and a view
 * of the board. The tests move the clock, read the outcome and then check that nothing of the
 * phone's is left.
 */
import { buildRelayJoinLink } from 'tamber-shared/own-relay/relay-join-link'
import { expect, test } from 'vitest'
import { CodedError } from '@/lib/coded-error'
import { ManualClock } from '@/lib/manual-clock'
import { requestRelayAccountInvite } from './account-invite'

const KEY = 'A'.repeat(43)
const ID = '5f0c1b7e-2d7a-4c53-9a41-0e6b7d1f2a10'
const offer = {
  ...{ ownerDeviceId: 'desk', ownerDeviceName: 'Desk', relayId: ID, name: 'Home', baseUrl: 'https://home.example' },
  ...{ ownerPublicKey: KEY, kind: 'server' as const, updatedAt: 1 },
}
const linkOf = (ownerPublicKey: string) =>
  buildRelayJoinLink({ app: 'zephyn', baseUrl: offer.baseUrl, code: 'c'.repeat(16), ownerPublicKey, pairSecret: KEY })

type Board = { requests: Record<string, { requestId: string; deviceName: string }>; invites: Record<string, object> }

/** The account's board, and a computer that writes its answer there after so many looks. */
function startAccount(answers: object[], conflicts = 0) {
  const clock = new ManualClock()
  let board: Board = {
    requests: {},
    invites: { phone: { requestId: ID, relayId: ID, expiresAt: 1e15, pending: true } },
  }
  let revision = 4
  let looks = 0
  // Reads and writes go by the method alone; the path plays no part.
  const request = async (_path: string, method = 'GET', body: { expectedRevision?: number; value?: Board } = {}) => {
    if (method === 'GET') {
      const { requestId } = board.requests.phone ?? {}
      // The first look after the request was written finds no answer. From the second on, each
      // look takes one from the list, so a pending answer and a link arrive one poll apart.
      const answer = requestId && looks++ > 0 && answers.shift()
      if (answer) board.invites.phone = { requestId, relayId: ID, expiresAt: clock.now() + 60_000, ...answer }
      // A copy, so that changes to what was read reach the board only by a POST.
      return [{ key: 'relay.join.v1', value: structuredClone({ v: 1, ...board }), revision }]
    }
    // As if another device had written since the read. The revision moves on and the write is
    // refused: three such conflicts leave the fourth attempt to succeed, four use up all attempts.
    if (conflicts-- > 0) revision++
    if (body.expectedRevision !== revision) throw new CodedError('REVISION_CONFLICT')
    board = body.value as Board
    revision++
    return {}
  }
  const controller = new AbortController()
  const phone = { deviceId: 'phone', deviceName: 'n'.repeat(200), platform: 'android', publicKey: KEY }
  const invite = requestRelayAccountInvite({ request, offer, ...phone, signal: controller.signal, clock })
  // Success and failure both become a string. The handlers are attached at once, so a rejection
  // while the clock moves is not reported as unhandled.
  const outcome = invite.then(
    (link) => link.baseUrl,
    (error) => error.message,
  )
  return { clock, controller, outcome, board: () => board }
}

test.each<[string, object[], number, string]>([
  ['a link', [{ pending: true }, { link: linkOf(KEY) }], 0, 'https://home.example'],
  ['a link after others wrote three times', [{ link: linkOf(KEY) }], 3, 'https://home.example'],
  ['a board on which others always write', [], 4, 'ACCOUNT_DIRECTORY_UNAVAILABLE'],
  ['a link to somebody else’s relay', [{ link: linkOf(`${'B'.repeat(42)}A`) }], 0, 'RELAY_UNAVAILABLE'],
  ['a refusal', [{ error: 'RELAY_UNAVAILABLE' }], 0, 'RELAY_UNAVAILABLE'],
  ['silence, beside the answer to an older question', [], 0, 'OWNER_UNAVAILABLE'],
])('the computer answers with %s', async (_case, answers, conflicts, expected) => {
  const { clock, outcome, board } = startAccount(answers, conflicts)
  // Long enough for the silent case to run out of time.
  await clock.advance(16_000)
  expect(await outcome).toBe(expected)
  // The tidy-up is not part of the outcome, so it gets another turn to finish.
  await clock.advance(0)
  // After four conflicts the phone has written nothing, and the older invite is still there.
  if (conflicts < 4) expect(board()).toMatchObject({ requests: {}, invites: {} })
})

test('who gives up leaves nothing on the board', async () => {
  const { clock, controller, outcome, board } = startAccount([])
  await clock.advance(1_000)
  // The name of 200 letters was cut before it was written.
  expect(board().requests.phone?.deviceName).toHaveLength(128)
  controller.abort()
  await clock.advance(2_000)
  expect([await outcome, board().requests]).toEqual(['aborted', {}])
})
