/*
 * Keeps, per session, the list of requests that wait for an answer, and decides which incoming
 * forms may enter it. Reads and pushes are checked against the fences, then merged with the held
 * list by revision, and the result goes to store, which announces real changes only. Operations
 * that settle a request first raise its fence and then remove what the fence now covers, so that
 * order matters. When nothing is left waiting, the lifecycle gets another chance at a reclaim it
 * had put off.
 */
import type { PendingInteraction } from 'tamber-shared/records'
import { asRecord, readInteger, readName } from '@/lib/read-record'
import { deepValueEqual } from '../record-equality'
import type { SessionParts } from '../session-parts'
import { InteractionFences } from './interaction-fences'

/**
 * A restore brings its item along because the request was taken out of the held list when the
 * answer began, and no copy is kept here.
 */
export type DismissOutcome = { kind: 'confirmed' } | { kind: 'restore'; item: PendingInteraction }

type Needs = Pick<SessionParts, 'core' | 'lifecycle' | 'liveRows' | 'runs' | 'stateSources'>
/**
 * One shared array, so that repeated reads of a session without requests return the same
 * reference.
 */
const NONE: readonly PendingInteraction[] = []

/** What agents wait for, in the host's order. */
export class PendingInteractions {
  private readonly parts: Needs
  /**
   * An empty list has no entry, so a missing key does not tell whether the session was ever read;
   * loaded does.
   */
  private readonly held = new Map<string, readonly PendingInteraction[]>()
  private readonly loaded = new Set<string>()
  /**
   * Fences outlive the list: drop leaves them in place, so a late push after it is still held
   * back.
   */
  private readonly fences = new InteractionFences()

  constructor(parts: Needs) {
    this.parts = parts
  }

  /** With a computer: only what it may say of the session. */
  getPendingInteractions = (sessionId: string, deviceId?: string): readonly PendingInteraction[] =>
    this.parts.stateSources.sessionStateReadAllowed(sessionId, deviceId, 'interactions')
      ? (this.held.get(sessionId) ?? NONE)
      : NONE

  /** A read of all that waits: what it lacks is settled. */
  setPendingInteractions(
    sessionId: string,
    interactions: readonly unknown[],
    options: { deviceId?: string; finalizeStreaming?: boolean } = {},
  ): void {
    const { core, lifecycle, liveRows, stateSources } = this.parts
    // Checked before the fences are touched, so that a computer without a say in this session
    // cannot lift the hiding of a request.
    if (!stateSources.acceptSessionStateSource(sessionId, options.deviceId, 'interactions')) return
    // A malformed entry turns into an empty array and vanishes, without costing the others.
    const incoming = interactions.flatMap((entry) => readInteraction(entry) ?? [])
    // Takes the unfiltered read: given the filtered one, a hidden request would look unlisted and
    // would show again at the next read.
    this.fences.noteListed(sessionId, new Set(incoming.map(requestIdOf)))
    const held = this.getPendingInteractions(sessionId)
    // Built from the read alone, so held requests it does not name drop out. For one it does name,
    // the higher revision wins: held 5 against a read of 4 keeps 5.
    const next = incoming
      .filter((entry) => !this.fences.isSuppressed(sessionId, entry))
      .map((entry) =>
        newerOf(
          entry,
          held.find((other) => isSameRequest(entry, other)),
        ),
      )
    if (options.finalizeStreaming && next.length > 0) liveRows.flushAndFinalizeRemoteStreamingMessages(sessionId)
    if (next.length === 0) lifecycle.retryPendingReclaim(sessionId)
    // Screens tell "none" from "not read yet".
    if (!this.loaded.has(sessionId)) core.emit()
    this.loaded.add(sessionId)
    // For a first read with no requests, store sees no difference and stays silent; the emit above
    // is then the only notice.
    this.store(sessionId, dedupeInteractions(next))
  }

  /** A request appears, or comes again in a newer form. */
  applyInteractionRequest(sessionId: string, value: unknown): void {
    const { liveRows, runs } = this.parts
    const interaction = readInteraction(value)
    // Leaves before the side effects below, so a late push of a settled request neither finalizes
    // streaming messages nor resets reconnectAttempt.
    if (!interaction || this.fences.isSuppressed(sessionId, interaction)) return
    liveRows.flushAndFinalizeRemoteStreamingMessages(sessionId)
    runs.update(sessionId, { reconnectAttempt: null })
    const held = this.getPendingInteractions(sessionId)
    const newest = newerOf(
      interaction,
      held.find((other) => isSameRequest(interaction, other)),
    )
    // Appending and then deduplicating puts the newer form in the old place: a1, b and then a2
    // becomes a2, b.
    this.store(sessionId, dedupeInteractions([...held, newest]))
  }

  /**
   * Raises no fence, unlike withdrawInteraction: a later read or push that names the request shows
   * it again.
   */
  dismissInteraction(sessionId: string, requestId: string): void {
    this.remove(sessionId, (entry) => requestIdOf(entry) === requestId)
  }

  /** Settled or withdrawn on another device: no push or read that is still on its way brings it back. */
  withdrawInteraction(sessionId: string, requestId: string, revision?: number | null): void {
    if (revision == null) this.fences.hideUntilUnlisted(sessionId, requestId)
    else this.fences.raise(sessionId, requestId, revision)
    // Removes by fence and not by id, so a newer round survives: withdrawing revision 2 puts the
    // fence at 3, and a held revision 3 stays.
    this.remove(sessionId, (entry) => this.fences.isSuppressed(sessionId, entry))
  }

  /** The request is settled up to this revision; a later round of it shows again. */
  markInteractionRevisionResolved(sessionId: string, requestId: string, revision: unknown): void {
    const settled = readInteger(revision, 0)
    // raise answers false when this revision or a later one was settled before; there is nothing
    // more to remove then.
    if (!requestId || settled === null || !this.fences.raise(sessionId, requestId, settled)) return
    this.remove(sessionId, (entry) => requestIdOf(entry) === requestId && this.fences.isSuppressed(sessionId, entry))
  }

  /** The answer is about to be sent: the request leaves the screen at once. */
  beginOptimisticInteractionDismiss(sessionId: string, requestId: string): void {
    const held = this.getPendingInteractions(sessionId).find((entry) => requestIdOf(entry) === requestId)
    // Revision 1 gives a fence of 2, which lets round 2 through during the wait. A request that is
    // not held or has no revision is hidden at any revision until the answer settles.
    this.fences.beginDismiss(sessionId, requestId, held && revisionOf(held))
    this.remove(sessionId, (entry) => this.fences.isSuppressed(sessionId, entry))
  }

  settleOptimisticInteractionDismiss(sessionId: string, requestId: string, outcome: DismissOutcome): void {
    // Has to come before the check below: it takes away the in-flight fence, which would otherwise
    // suppress the very item to be restored. If confirmed, it leaves a lasting fence or hiding
    // behind.
    const wasWithdrawn = !this.fences.endDismiss(sessionId, requestId, outcome.kind === 'confirmed')
    if (outcome.kind !== 'restore' || wasWithdrawn || this.fences.isSuppressed(sessionId, outcome.item)) return
    const held = this.getPendingInteractions(sessionId)
    // A form that was pushed in the meantime is kept in preference to the restored one. A restored
    // item goes to the end of the list, not to its former place.
    if (!held.some((entry) => isSameRequest(entry, outcome.item))) this.store(sessionId, [...held, outcome.item])
  }

  /** The list alone, as when its computer may no longer speak for the session. */
  drop(sessionId: string): boolean {
    const wasLoaded = this.loaded.delete(sessionId)
    // A session that was read but had nothing waiting reports true without an emit, as no shown
    // request changed.
    if (!this.held.delete(sessionId)) return wasLoaded
    this.parts.core.bumpHomeStatusVersion()
    this.parts.core.emit()
    return true
  }
  /**
   * The held list stays, but the next read is announced again even if it brings the same content.
   */
  forgetLoaded(sessionId: string): void {
    this.loaded.delete(sessionId)
  }
  forget(sessionId: string): void {
    this.drop(sessionId)
    this.fences.forget(sessionId)
  }
  clear(): void {
    // Asked before the map is emptied, since afterwards the size would say nothing. There is no
    // emit here, unlike in drop.
    if (this.held.size > 0) this.parts.core.bumpHomeStatusVersion()
    this.held.clear()
    this.loaded.clear()
    this.fences.clear()
  }

  private remove(sessionId: string, isGone: (entry: PendingInteraction) => boolean): void {
    const held = this.getPendingInteractions(sessionId)
    const left = held.filter((entry) => !isGone(entry))
    if (left.length === held.length) return
    this.store(sessionId, left)
    if (left.length === 0) this.parts.lifecycle.retryPendingReclaim(sessionId)
  }

  private store(sessionId: string, next: readonly PendingInteraction[]): void {
    // Compares content, so a repeated read keeps the old array and with it the reference that
    // readers hold.
    if (deepValueEqual(next, this.getPendingInteractions(sessionId))) return
    if (next.length > 0) this.held.set(sessionId, next)
    else this.held.delete(sessionId)
    this.parts.core.bumpHomeStatusVersion()
    this.parts.core.emit()
  }
}

export const requestIdOf = ({ request }: PendingInteraction): string | null => readName(request.requestId)
const revisionOf = ({ request }: PendingInteraction): number | null => readInteger(request.revision, 0)

function readInteraction(value: unknown): PendingInteraction | null {
  const request = asRecord(asRecord(value)?.request)
  // A kind is required but a requestId is not; the value itself is returned, with its other
  // members unchecked.
  return request && readName(request.kind) ? (value as PendingInteraction) : null
}

function isSameRequest(a: PendingInteraction, b: PendingInteraction): boolean {
  const requestId = requestIdOf(a)
  // Two requests without a readable id are not taken for the same one, although both ids are null.
  return requestId !== null && requestId === requestIdOf(b)
}

function newerOf(incoming: PendingInteraction, held: PendingInteraction | undefined): PendingInteraction {
  const known = held && revisionOf(held)
  if (!held || known === null || known === undefined) return incoming
  // On a tie the incoming form wins. One without a revision counts as -1 and so loses even to a
  // held revision 0.
  return (revisionOf(incoming) ?? -1) < known ? held : incoming
}

/** Each request once, in its first place and its last form. */
function dedupeInteractions(interactions: readonly PendingInteraction[]): PendingInteraction[] {
  const kept = new Map<unknown, PendingInteraction>()
  // Setting a known key again keeps its position in a Map. Requests without an id use the object
  // itself as key, so they do not swallow one another.
  for (const interaction of interactions) kept.set(requestIdOf(interaction) ?? interaction, interaction)
  return [...kept.values()]
}
