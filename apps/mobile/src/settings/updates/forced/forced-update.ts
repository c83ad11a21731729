import { createStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import type { ForcedUpdateTarget } from '../packages/release-manifests'

/** The update without which the app may not be used, if there is one. Every start decides afresh. */
const held = createStore<ForcedUpdateTarget | null>(null)
/** One more with each word on it, so that a late one changes nothing. */
let revision = 0

const SAME = ['version', 'runtimeVersion', 'installUrl', 'itmsUrl', 'releaseNotes'] as const
const isSame = (a: ForcedUpdateTarget | null, b: ForcedUpdateTarget) =>
  a !== null && SAME.every((name) => a[name] === b[name])

export const getForcedUpdateRevision = (): number => revision
export const getForcedUpdateTarget = held.get
export const subscribeForcedUpdate = held.subscribe
export const useForcedUpdate = (): ForcedUpdateTarget | null => useStore(held)

export function enterForcedUpdate(target: ForcedUpdateTarget, expectedRevision?: number): void {
  if (expectedRevision !== undefined && expectedRevision !== revision) return
  if (!isSame(held.get(), target)) {
    revision += 1
    held.set(target)
  } else if (expectedRevision === undefined) revision += 1
}

export function clearForcedUpdate(expectedRevision?: number): void {
  const isLate = expectedRevision !== undefined && expectedRevision !== revision
  if (isLate || !held.get()) return
  revision += 1
  held.set(null)
}
