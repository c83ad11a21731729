/*
 * Keeps, in one module-level store, the ids of folded requests for each key, so that readers of
 * the same key share the same folds. Toggling and pruning both derive a new id list and pass it to
 * one writer, which bounds the number of keys.
 */
import type { PendingInteraction } from 'tamber-shared/records'
import { createStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import {
  prunePendingInteractionCollapsed,
  togglePendingInteractionCollapsed,
} from '../conversation/requests/pending-cards'

const MAX_KEYS = 32
/**
 * One shared array, so that a key without folds gives the same reference at each read.
 */
const NONE: readonly string[] = []
const collapsed = createStore<ReadonlyMap<string, readonly string[]>>(new Map())

/** The requests that the user has folded away, by the task that they belong to. */
export const getCollapsedPendingRequestIds = (key: string | null | undefined): readonly string[] =>
  (key && collapsed.get().get(key)) || NONE

export const subscribeCollapsedPendingRequestIds = collapsed.subscribe
export const useCollapsedPendingRequestIds = (key: string | null | undefined): readonly string[] =>
  useStore(collapsed, () => getCollapsedPendingRequestIds(key))

function keep(key: string, ids: readonly string[]): void {
  // Compares by reference: an equal copy of the list still counts as a change.
  if (ids === getCollapsedPendingRequestIds(key)) return
  const next = new Map(collapsed.get())
  if (ids.length > 0) next.set(key, ids)
  else if (!next.delete(key)) return
  // A Map iterates in insertion order, so a 33rd key pushes out the one inserted first. Setting a
  // key again does not renew its place.
  for (const oldest of next.keys()) if (next.size > MAX_KEYS) next.delete(oldest)
  collapsed.set(next)
}

export function togglePendingInteractionCollapse(key: string, requestId: string): void {
  if (key && requestId) keep(key, togglePendingInteractionCollapsed(getCollapsedPendingRequestIds(key), requestId))
}
export function prunePendingInteractionCollapse(
  key: string | null | undefined,
  pending: readonly PendingInteraction[],
  options: { authoritative?: boolean } = {},
): void {
  const ids = getCollapsedPendingRequestIds(key)
  if (key && ids.length > 0) keep(key, prunePendingInteractionCollapsed(ids, pending, options))
}

export function clearAllPendingInteractionCollapse(): void {
  if (collapsed.get().size > 0) collapsed.set(new Map())
}
