/*
 * Keeps two things at module level: a store with the composer's last valid place, and a single
 * entry that a newly opened screen looks up by id for a short time. Remembering an entry updates
 * the place as well.
 */
import { createStore } from '@/lib/store'
import type { RememberedComposerGeometry } from './composer-geometry'

/** A screen that opens out of the composer of another one finds its origin for so long. */
const ENTRY_MS = 2_500
const FIELDS = ['x', 'y', 'width', 'height', 'windowWidth', 'windowHeight'] as const

export interface ComposerEntryOrigin extends RememberedComposerGeometry {
  id: string
}

export const rememberedComposerGeometry = createStore<RememberedComposerGeometry | null>(null)
let entry: { origin: ComposerEntryOrigin; at: number } | null = null

export function rememberComposerGeometry(geometry: RememberedComposerGeometry | null): void {
  if (!geometry || !FIELDS.every((field) => Number.isFinite(geometry[field]))) return
  const known = rememberedComposerGeometry.get()
  // Compared by value, since a fresh object with the same numbers would otherwise be set as a new
  // place.
  if (known && FIELDS.every((field) => known[field] === geometry[field])) return
  rememberedComposerGeometry.set(geometry)
}

export function rememberComposerEntry(origin: ComposerEntryOrigin): string {
  rememberComposerGeometry(origin)
  entry = { origin, at: Date.now() }
  return origin.id
}

export function readComposerEntry(id: string | null | undefined): ComposerEntryOrigin | null {
  // Reading does not use the entry up; it ends with its time or when the next one replaces it.
  return id && entry?.origin.id === id && Date.now() - entry.at < ENTRY_MS ? entry.origin : null
}
