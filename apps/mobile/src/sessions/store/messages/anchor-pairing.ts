import { findSameMessage, messageNames, type RemoteMessage } from './message-identity'

/** How a row that was streamed before its turn's message was known waits for that message. */
export interface LiveRowAnchor {
  /** When the message was sent, once that is known. */
  sendAt: string | null
  /** The time may still come with the session's own record. */
  bindOnMetadata: boolean
  deviceIds: ReadonlySet<string>
  /** Rows of one turn of which no time is known. */
  unboundRoundId: number | null
}
export interface AnchoredRow {
  readonly row: RemoteMessage
  readonly anchor: LiveRowAnchor
}
export interface AnchorPair {
  readonly candidate: AnchoredRow
  readonly user: RemoteMessage
}
export interface PairingInput {
  candidates: readonly AnchoredRow[]
  users: readonly RemoteMessage[]
  latestSendAt: string | null
  /** `users` are all messages of a span, not one that just came. */
  isList: boolean
  /** Nothing is missing before the first of them. */
  isListComplete: boolean
  fromEnd: boolean
}

export const isUnbound = ({ sendAt, bindOnMetadata }: LiveRowAnchor): boolean => sendAt === null && !bindOnMetadata
const roundOf = ({ anchor }: AnchoredRow) => anchor.unboundRoundId ?? Number.POSITIVE_INFINITY

/** Which answer belongs to which message, as far as times and turns tell. What stays open is left where it is. */
export function pairAnchoredRows(input: PairingInput): AnchorPair[] {
  const pairs = findPairs(input)
  const [only] = pairs
  if (input.users.length !== 1 || pairs.length !== 1 || !only) return pairs
  // The other rows of the same turn belong to the same message.
  const { sendAt, unboundRoundId } = only.candidate.anchor
  if (unboundRoundId === null && sendAt === null) return pairs
  const isSameTurn = ({ anchor }: AnchoredRow) =>
    unboundRoundId !== null ? anchor.unboundRoundId === unboundRoundId : anchor.sendAt === sendAt
  const canPair = pairingRule(input)
  return input.candidates
    .filter((candidate) => isSameTurn(candidate) && canPair(candidate, only.user))
    .map((candidate) => ({ candidate, user: only.user }))
}

function findPairs(input: PairingInput): AnchorPair[] {
  const { candidates, users, latestSendAt, isList, isListComplete, fromEnd } = input
  const canPair = pairingRule(input)
  const hasUnbound = candidates.some(({ anchor }) => isUnbound(anchor))
  const eligible = users.filter((user) => latestSendAt === null || user.createdAt <= latestSendAt)

  const inRounds = candidates.filter(({ anchor }) => isUnbound(anchor) && anchor.unboundRoundId !== null)
  const rounds = [...new Set(inRounds.map(roundOf))].sort((a, b) => a - b)
  if (isList && rounds.length > 1 && inRounds.length === candidates.length && eligible.length > 0) {
    if (!isListComplete || eligible.length !== rounds.length) return []
    return rounds.flatMap((round, at) =>
      candidates
        .filter((candidate) => roundOf(candidate) === round)
        .map((candidate) => ({ candidate, user: eligible[at] as RemoteMessage })),
    )
  }

  const [user] = users
  if (fromEnd && !isList && users.length === 1 && user && hasUnbound && latestSendAt && user.createdAt < latestSendAt) {
    const [first] = candidates.filter((candidate) => canPair(candidate, user)).sort((a, b) => roundOf(a) - roundOf(b))
    return first ? [{ candidate: first, user }] : []
  }

  if (!fromEnd)
    return users.slice(0, candidates.length).map((user, at) => ({ candidate: candidates[at] as AnchoredRow, user }))

  const pairs: AnchorPair[] = []
  let cursor = candidates.length - 1
  for (const user of [...users].reverse()) {
    const at = candidates.findLastIndex((candidate, place) => place <= cursor && canPair(candidate, user))
    if (at < 0) continue
    pairs.unshift({ candidate: candidates[at] as AnchoredRow, user })
    cursor = at - 1
  }
  return pairs
}

function pairingRule({ candidates, users, latestSendAt }: PairingInput) {
  const hasUnbound = candidates.some(({ anchor }) => isUnbound(anchor))
  const sendTimes = [
    ...candidates.map(({ anchor }) => anchor.sendAt),
    ...users.map((user) => user.createdAt),
    latestSendAt,
  ].filter((time) => time !== null)
  return ({ anchor }: AnchoredRow, user: RemoteMessage): boolean => {
    const isOlder = latestSendAt !== null && user.createdAt < latestSendAt
    if (hasUnbound && isOlder) return isUnbound(anchor)
    if (isUnbound(anchor)) return isOlder
    const { sendAt } = anchor
    if (sendAt === null || latestSendAt === null || sendAt >= latestSendAt) return true
    // An earlier send: its message lies between its own time and that of the next one.
    return user.createdAt >= sendAt && !sendTimes.some((time) => time > sendAt && time <= user.createdAt)
  }
}

/** The rows with each paired one right behind its message. */
export function moveBehindMessages(rows: readonly RemoteMessage[], pairs: readonly AnchorPair[]): RemoteMessage[] {
  let moved = [...rows]
  for (const user of new Set(pairs.map((pair) => pair.user))) {
    const message = findSameMessage(rows, user)
    if (!message) continue
    const names = new Set(pairs.flatMap((pair) => (pair.user === user ? messageNames(pair.candidate.row) : [])))
    const isAnswer = (row: RemoteMessage) => messageNames(row).some((name) => names.has(name))
    const answers = moved.filter(isAnswer)
    moved = moved.filter((row) => !isAnswer(row))
    moved.splice(moved.indexOf(message) + 1, 0, ...answers)
  }
  return moved
}
