/*
 * Decides which of two registry snapshots to keep. The time of the update ranks them first; at
 * equal times their contents are compared as canonical text, with a version 6 registry projected
 * down to version 5 when the other side is of that form. The snapshot decision builds on this
 * comparison and keeps the current registry unless the incoming one is newer or the same.
 */
import { projectRegistryV5 } from './interface-profiles.ts'
import type { ModelRegistry } from './registry-record.ts'
import { canonicalJson } from './value-checks.ts'

export const modelRegistryCanonicalJson = canonicalJson

export type RevisionComparison = 'newer' | 'older' | 'same' | 'conflict' | 'invalid-incoming'

export function compareModelRegistryRevisions(incoming: ModelRegistry, current: ModelRegistry): RevisionComparison {
  const time = Date.parse(incoming.updatedAt)
  const currentTime = Date.parse(current.updatedAt)
  if (Number.isNaN(time)) return 'invalid-incoming'
  // A current registry with an unreadable time gives way to any incoming one whose time can be
  // read.
  if (Number.isNaN(currentTime) || time > currentTime) return 'newer'
  if (time < currentTime) return 'older'
  // One moment may be written in two ways.
  const updatedAt = new Date(time).toISOString()
  const content = (registry: ModelRegistry) => canonicalJson({ ...registry, updatedAt })
  if (content(incoming) === content(current)) return 'same'
  // If the projection equals the version 5 side, the two differ only in what version 5 can't
  // express, so the richer form wins. Any other difference at the same moment is a conflict.
  if (incoming.schemaVersion === 6 && current.schemaVersion === 5)
    return content(projectRegistryV5(incoming)) === content(current) ? 'newer' : 'conflict'
  if (incoming.schemaVersion === 5 && current.schemaVersion === 6)
    return content(incoming) === content(projectRegistryV5(current)) ? 'older' : 'conflict'
  return 'conflict'
}

export type SnapshotDecision = 'accept-incoming' | 'preserve-current' | 'preserve-current-conflict'

export function decideModelRegistrySnapshot(
  incoming: ModelRegistry | undefined,
  current: ModelRegistry | undefined,
): SnapshotDecision {
  if (!current) return 'accept-incoming'
  if (!incoming) return 'preserve-current'
  const comparison = compareModelRegistryRevisions(incoming, current)
  if (comparison === 'conflict') return 'preserve-current-conflict'
  return comparison === 'newer' || comparison === 'same' ? 'accept-incoming' : 'preserve-current'
}
