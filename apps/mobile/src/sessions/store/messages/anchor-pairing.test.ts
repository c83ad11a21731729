/*
 * Runs pairAnchoredRows over a table of small cases. Each case builds waiting answers and user
 * messages from bare numbers, and compares the result as strings such as `a>r1`, answer before
 * message.
 */
import { expect, test } from 'vitest'
import { at, row } from '../store-fixtures'
import { type AnchoredRow, type PairingInput, pairAnchoredRows } from './anchor-pairing'

/** Anchors by what is known of their turn: a time, a round, or neither. */
const answer = (id: string, sendAt: string | null, round: number | null = null): AnchoredRow => ({
  row: row(90, { id, clientId: id }),
  anchor: { sendAt, bindOnMetadata: false, deviceIds: new Set(), unboundRoundId: round },
})
const users = (...times: number[]) => times.map((time) => row(time, { role: 'user' }))
/**
 * Unless a case says otherwise, the users are a page that may begin late, read from its newest
 * end, with no send time known.
 */
const pair = (input: Partial<PairingInput>) =>
  pairAnchoredRows({
    candidates: [],
    users: [],
    latestSendAt: null,
    isList: true,
    isListComplete: false,
    fromEnd: true,
    ...input,
  }).map(({ candidate, user }) => `${candidate.row.id}>${user.id}`)

// In the second case the send at 1 is older than the latest at 5, and the message at 3 counts as a
// send of its own, so it is not a's. In the last one the message at 1 is older than 5: it takes
// the lowest round, 1, so a and b move together and c of round 2 waits.
test.each<[string, Partial<PairingInput>, string[]]>([
  [
    'two sends, two answers: by their times',
    { candidates: [answer('a', at(1)), answer('b', at(5))], users: users(1, 5), latestSendAt: at(5) },
    ['a>r1', 'b>r5'],
  ],
  [
    'a message between two sends belongs to neither',
    { candidates: [answer('a', at(1))], users: users(3), latestSendAt: at(5) },
    [],
  ],
  [
    'rounds without times pair with a complete list',
    {
      candidates: [answer('a', null, 1), answer('b', null, 1), answer('c', null, 2)],
      users: users(1, 5),
      isListComplete: true,
    },
    ['a>r1', 'b>r1', 'c>r5'],
  ],
  [
    'rounds without times stay where they are when the list may begin later',
    { candidates: [answer('a', null, 1), answer('b', null, 2)], users: users(1, 5) },
    [],
  ],
  [
    'an older message that just came takes the whole oldest round',
    {
      candidates: [answer('a', null, 1), answer('b', null, 1), answer('c', null, 2)],
      users: users(1),
      latestSendAt: at(5),
      isList: false,
    },
    ['a>r1', 'b>r1'],
  ],
])('%s', (_name, input, pairs) => expect(pair(input)).toEqual(pairs))
