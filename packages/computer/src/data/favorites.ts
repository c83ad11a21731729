/*
 * Keeps the favorite models as one list under one name in the store and applies a single change to
 * it at a time. A change is parsed first, then matched against the stored list, and only a list
 * that has been written back is announced, by a push with an empty body.
 */
import {
  MODEL_FAVORITES_CHANGED,
  type ModelFavoriteMutation,
  parseModelFavoriteMutation,
  type RemoteModelFavorite,
  sameModelFavorite,
} from 'tamber-shared/model-favorites'
import type { Desktop } from '../desktop.ts'
import { conflict, invalidRequest } from '../refusal.ts'

const NAME = 'model favorites'

export const favoritesOf = ({ store }: Pick<Desktop, 'store'>) => store.value<RemoteModelFavorite[]>(NAME, [])

/** One change, by a phone or at the desk. Nobody changes a favorite that is no longer what they saw. */
export function changeFavorites(desktop: Pick<Desktop, 'store' | 'push'>, value: unknown): void {
  const change = readChange(value)
  const held = favoritesOf(desktop)
  // An add points one past the end, so the splice appends and a new uid is made. Any other change
  // must find the entry as its sender saw it, and keeps that entry's uid.
  const at = change.kind === 'add' ? held.length : held.findIndex((known) => sameModelFavorite(known, change.expected))
  if (at < 0) throw conflict('This favorite has changed meanwhile')
  const uid = held[at]?.uid ?? globalThis.crypto.randomUUID()
  held.splice(at, 1, ...(change.kind === 'remove' ? [] : [{ ...change.item, uid }]))
  desktop.store.setValue(NAME, held)
  desktop.push(MODEL_FAVORITES_CHANGED, {})
}

function readChange(value: unknown): ModelFavoriteMutation {
  try {
    return parseModelFavoriteMutation(value)
  } catch (error) {
    throw invalidRequest((error as Error).message)
  }
}
