/*
 * Holds an anchor for streamed assistant rows until the user message they answer is in place, then
 * moves them there. A row is remembered with its send time or, when that is unknown, with a round
 * number that groups the rows of one turn. The session's record can later turn a round into a
 * time, while a lost computer freezes or removes anchors. Re-anchoring matches anchors to window
 * rows, lets pairAnchoredRows choose the messages, and writes new times and order back to the
 * window. The maps are keyed by session, and an anchor by the row's client id.
 */
import type { SessionParts } from '../session-parts'
import { type AnchoredRow, isUnbound, type LiveRowAnchor, moveBehindMessages, pairAnchoredRows } from './anchor-pairing'
import { findMessageIndexByIdentity, type RemoteMessage } from './message-identity'
import { normalizeMessages, remoteMessageListsEqual } from './message-merge'

export interface ReanchorOptions {
  /** The message that live rows follow, or all messages of the span that was read. */
  afterMessage?: RemoteMessage
  /**
   * Takes precedence over `afterMessage` when both are given, and makes the pairing start from the
   * newest message.
   */
  afterMessages?: readonly RemoteMessage[]
  /**
   * Unless this is true, several rounds without times stay unpaired, because counting them against
   * the messages could be off by one.
   */
  afterMessagesStartIsComplete?: boolean
  pairPendingFromEnd?: boolean
  /** Rows that found their place stop waiting for one. */
  consumePending?: boolean
}

type Needs = Pick<SessionParts, 'lists' | 'runs' | 'windows'>

/**
 * Streamed text can be here before the message that it answers. Such rows wait, each with what is known of its turn, and
 * move behind that message when it comes.
 */
export class LiveRowAnchors {
  private readonly parts: Needs
  private readonly anchors = new Map<string, Map<string, LiveRowAnchor>>()
  /** The present turn's round, while it runs, and the last one that a turn had. */
  private readonly unboundRounds = new Map<string, number>()
  private readonly turnRounds = new Map<string, number>()
  /**
   * One counter for all sessions. A higher round is a later one, and pairing sorts by that, so it
   * may start again only when all anchors are gone.
   */
  private rounds = 0

  constructor(parts: Needs) {
    this.parts = parts
  }

  /** The host's time of the newest message that the user sent. */
  latestUserSendAt(sessionId: string): string | null {
    const userSendAt = this.parts.lists.getSession(sessionId)?.userSendAt
    return typeof userSendAt === 'string' && userSendAt ? userSendAt : null
  }
  userMessageMatchesLatestSend(sessionId: string, row: RemoteMessage): boolean {
    const latest = this.latestUserSendAt(sessionId)
    // Times are compared as strings, so both must have the same sortable format.
    return latest !== null && row.createdAt >= latest
  }
  get = (sessionId: string, clientId: string): LiveRowAnchor | undefined => this.anchors.get(sessionId)?.get(clientId)
  has = (sessionId: string): boolean => this.anchors.has(sessionId)
  hasUnbound = (sessionId: string): boolean => [...(this.anchors.get(sessionId)?.values() ?? [])].some(isUnbound)

  /**
   * Starts the wait of a streamed row. Omitted fields of `given` get defaults, but an explicit
   * null is kept: a null `sendAt` does not fall back to the latest send.
   */
  rememberPendingHostAnchorLiveAssistantClientId(
    sessionId: string,
    clientId: string,
    deviceIds: Iterable<string>,
    given: Partial<Pick<LiveRowAnchor, 'sendAt' | 'bindOnMetadata' | 'unboundRoundId'>> = {},
  ): void {
    if (!clientId) return
    const anchors = this.anchors.get(sessionId) ?? new Map<string, LiveRowAnchor>()
    this.anchors.set(sessionId, anchors)
    const held = anchors.get(clientId)
    // A repeated call only adds devices. The time and round of the first call stay, since a newer
    // send may have come meanwhile and the row does not belong to it.
    if (held) {
      anchors.set(clientId, { ...held, deviceIds: new Set([...held.deviceIds, ...deviceIds]) })
      return
    }
    const { sendAt = this.latestUserSendAt(sessionId), bindOnMetadata = true } = given
    // The default is evaluated only when no round was given and the time is unknown, so no number
    // is used up for a row that has its time.
    const { unboundRoundId = sendAt === null ? this.currentRound(sessionId) : null } = given
    anchors.set(clientId, { sendAt, bindOnMetadata, deviceIds: new Set(deviceIds), unboundRoundId })
  }

  /** The session's record has come with the time that the rows of its latest turn lack; it says nothing of older ones. */
  bindPendingHostAnchorSendAt(sessionId: string): void {
    const sendAt = this.latestUserSendAt(sessionId)
    if (sendAt === null) return
    // A turn runs but has no round yet, so the waiting rows are from earlier turns and none may
    // take this time.
    const isSilentTurn = this.parts.runs.isTamberTurnRunning(sessionId) && !this.unboundRounds.has(sessionId)
    // With a last round of 3, rows of round 3 get the time, while those of round 2 stop waiting
    // for the record and can be paired by round only. If no turn had a round, the limit is 0 and
    // all rows still open to the record get it.
    const latestTurn = isSilentTurn ? Number.POSITIVE_INFINITY : (this.turnRounds.get(sessionId) ?? 0)
    this.change(sessionId, (anchor) => {
      if (anchor.sendAt !== null || !anchor.bindOnMetadata) return anchor
      const isOfLatestTurn = (anchor.unboundRoundId ?? 0) >= latestTurn
      return isOfLatestTurn ? { ...anchor, sendAt, unboundRoundId: null } : { ...anchor, bindOnMetadata: false }
    })
  }

  /** The computer went away: a time that its record brings later is that of another turn. */
  freezeUnboundPendingHostAnchorsForOffline(sessionId: string, deviceId: string): void {
    // The round is kept, so these rows can still be paired by the order of their turns.
    this.change(sessionId, (anchor) =>
      anchor.deviceIds.has(deviceId) && anchor.sendAt === null ? { ...anchor, bindOnMetadata: false } : anchor,
    )
  }

  dropUnboundRound(sessionId: string): void {
    this.unboundRounds.delete(sessionId)
  }

  sessionsOf(deviceId: string): string[] {
    return [...this.anchors].flatMap(([sessionId, anchors]) =>
      [...anchors.values()].some(({ deviceIds }) => deviceIds.has(deviceId)) ? [sessionId] : [],
    )
  }
  hasOtherDevice(sessionId: string, deviceId: string): boolean {
    const anchors = [...(this.anchors.get(sessionId)?.values() ?? [])]
    return anchors.some(({ deviceIds }) => [...deviceIds].some((other) => other !== deviceId))
  }
  /** Rows that only this computer streamed are returned; they have no anchor any more. */
  removeDevice(sessionId: string, deviceId: string): string[] {
    const gone: string[] = []
    this.change(sessionId, (anchor, clientId) => {
      if (!anchor.deviceIds.has(deviceId)) return anchor
      const deviceIds = new Set([...anchor.deviceIds].filter((other) => other !== deviceId))
      if (deviceIds.size > 0) return { ...anchor, deviceIds }
      gone.push(clientId)
      return null
    })
    const round = this.unboundRounds.get(sessionId)
    const left = [...(this.anchors.get(sessionId)?.values() ?? [])]
    // When no remaining row has the running turn's round, it is dropped, and a row streamed later
    // starts a new one instead of joining rows that are gone.
    if (gone.length > 0 && !left.some(({ unboundRoundId }) => unboundRoundId === round))
      this.dropUnboundRound(sessionId)
    return gone
  }

  forgetRow(sessionId: string, clientId: string): void {
    this.change(sessionId, (anchor, id) => (id === clientId ? null : anchor))
  }
  forget(sessionId: string): boolean {
    // The counter is left alone, as other sessions still use its order.
    this.unboundRounds.delete(sessionId)
    this.turnRounds.delete(sessionId)
    return this.anchors.delete(sessionId)
  }
  clear(): void {
    this.anchors.clear()
    this.unboundRounds.clear()
    this.turnRounds.clear()
    this.rounds = 0
  }

  /** Gives waiting rows the time of their turn's message and moves them behind it. */
  reanchorPendingLiveAssistantRows(sessionId: string, time: unknown, options: ReanchorOptions): void {
    const { windows } = this.parts
    const anchors = this.anchors.get(sessionId)
    const rows = windows.getMessages(sessionId)
    // Without a time, anchors or rows nothing is consumed, so the rows go on waiting for a later
    // call.
    if (typeof time !== 'string' || !time || !anchors || rows.length === 0) return
    const candidates = findCandidates(rows, anchors)
    const latestSendAt = this.latestUserSendAt(sessionId)
    const { afterMessage, afterMessages, pairPendingFromEnd, consumePending = true } = options
    const users = afterMessages ?? (afterMessage ? [afterMessage] : [])
    // Otherwise the single message is matched with the candidate that has waited longest.
    const fromEnd = afterMessages !== undefined || pairPendingFromEnd === true
    const pairs = pairAnchoredRows({
      candidates,
      users,
      latestSendAt,
      isList: afterMessages !== undefined,
      isListComplete: options.afterMessagesStartIsComplete === true,
      fromEnd,
    })
    const times = new Map<RemoteMessage, string>()
    for (const { row, anchor } of candidates) {
      // Here `time` goes to rows even without a pair, but not to those of an earlier turn when it
      // is the latest send's or later. With an anchor at 1 and the latest send at 5, a time of 5
      // leaves the row where it is.
      const isOfEarlierTurn = latestSendAt !== null && (anchor.sendAt ?? latestSendAt) < latestSendAt
      if (!fromEnd && !isUnbound(anchor) && !(isOfEarlierTurn && time >= latestSendAt)) times.set(row, time)
    }
    // Comes after the loop above, so that the time of the row's own message wins over the general
    // one.
    for (const { candidate, user } of pairs) times.set(candidate.row, user.createdAt)
    const timed = rows.map((row) => {
      const createdAt = times.get(row)
      return createdAt === undefined || createdAt === row.createdAt ? row : { ...row, createdAt }
    })
    // A paired row now has the same time as its message, which does not settle their order, so it
    // is moved explicitly. Retimed rows are new objects; they are found again by their names.
    const next = moveBehindMessages(normalizeMessages(timed), pairs)
    if (consumePending) {
      const placed = new Set(pairs.flatMap(({ candidate: { row } }) => [row.id, row.clientId]))
      // Without any message all waits end; otherwise just the placed rows are released. Both ids
      // are collected because an anchor's key may match either.
      this.change(sessionId, (anchor, id) => (users.length === 0 || placed.has(id) ? null : anchor))
    }
    if (!remoteMessageListsEqual(next, rows)) windows.put(sessionId, next)
  }

  /**
   * Rows that begin while a turn runs share one round. Outside a turn every call gets a new number
   * that is not stored, so such rows are never taken for one turn.
   */
  private currentRound(sessionId: string): number {
    if (!this.parts.runs.isTamberTurnRunning(sessionId)) return ++this.rounds
    const round = this.unboundRounds.get(sessionId) ?? ++this.rounds
    this.unboundRounds.set(sessionId, round)
    this.turnRounds.set(sessionId, round)
    return round
  }

  /**
   * Replaces each anchor of a session by what `next` returns; null removes it.
   */
  private change(sessionId: string, next: (anchor: LiveRowAnchor, clientId: string) => LiveRowAnchor | null): void {
    const anchors = this.anchors.get(sessionId)
    if (!anchors) return
    for (const [clientId, anchor] of [...anchors]) {
      const changed = next(anchor, clientId)
      if (changed) anchors.set(clientId, changed)
      else anchors.delete(clientId)
    }
    // An empty map must not stay behind, since `has` tests just for the session's entry.
    if (anchors.size === 0) this.anchors.delete(sessionId)
  }
}

/**
 * Keeps the order in which the anchors were added, which the pairing reads as oldest first.
 * Updating an anchor does not change its place in the map.
 */
function findCandidates(rows: readonly RemoteMessage[], anchors: ReadonlyMap<string, LiveRowAnchor>): AnchoredRow[] {
  const taken = new Set<RemoteMessage>()
  return [...anchors].flatMap(([clientId, anchor]) => {
    const row = rows[findMessageIndexByIdentity(rows, clientId)]
    // Two client ids can lead to the same row, which must not be paired twice; the earlier anchor
    // wins.
    if (row?.role !== 'assistant' || taken.has(row)) return []
    taken.add(row)
    return [{ row, anchor }]
  })
}
