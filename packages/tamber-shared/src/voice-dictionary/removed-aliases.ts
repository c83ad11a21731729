/*
 * Hides removed aliases although their counters stay. A removal is stored as a marker among the
 * aliases themselves, so it travels and merges like any alias. Reading first indexes the markers
 * into a floor for each node, then shows only the counts above that floor. Expired removals are
 * dropped together with their alias, and a resolver gathers aliases along renames by following the
 * tags that a move derives.
 */
import { copyDictionaryMap, type DictionaryMap, dictionaryValue, uniteDictionaryMaps } from './dictionary-map.ts'
import { deriveMoveTag, HLC_PREFIX_LENGTH, hlcWallMs, maxHlc, type Stamp } from './hybrid-clock.ts'
import {
  type Counters,
  type DictionaryAliasState,
  type DictionaryIncarnation,
  type DictionarySyncState,
  mergeAliasStates,
  positiveCount,
} from './sync-state.ts'

// Counts only ever grow, so an alias can't be removed by lowering one: the next merge would raise it again. A marker
// remembers how far a replica had counted when the alias was removed; only what comes after that shows.

type Aliases = DictionaryMap<DictionaryAliasState>

const PREFIX = '\0zephyn-alias-removal-v1:'

/**
 * One node's share of a removal: an alias that was counted on three nodes needs three markers to
 * be hidden whole.
 */
export interface AliasRemoval {
  aliasKey: string
  counterNodeId: string
  removedCount: number
}

export interface RemovalOfAlias {
  /**
   * The highest removed count of each node.
   */
  floor: DictionaryMap<number>
  latestStamp: Stamp
}

export const isAliasRemovalMarkerKey = (key: string) => key.startsWith(PREFIX)

/**
 * The removed count sits in lastSeenAt because merging takes the greater of two. Markers for the
 * same alias and node share a key, so removals at 3 and at 5 merge to 5. The empty counters keep
 * the marker from adding to any count.
 */
export function createAliasRemovalMarker(stamp: Stamp, { aliasKey, counterNodeId, removedCount }: AliasRemoval) {
  const key = PREFIX + encodeURIComponent(JSON.stringify([1, aliasKey, counterNodeId]))
  const state: DictionaryAliasState = {
    text: '',
    textStamp: stamp,
    counters: copyDictionaryMap(),
    lastSeenAt: removedCount,
  }
  return { key, state }
}

export function parseAliasRemovalMarker(key: string, state: DictionaryAliasState): AliasRemoval | null {
  if (!isAliasRemovalMarkerKey(key)) return null
  let parts: unknown
  try {
    parts = JSON.parse(decodeURIComponent(key.slice(PREFIX.length)))
  } catch {
    // Broken escapes and broken JSON both throw; such a key counts as no marker.
    return null
  }
  if (!Array.isArray(parts) || parts.length !== 3 || parts[0] !== 1) return null
  const [, aliasKey, counterNodeId] = parts
  const isName = (value: unknown) => typeof value === 'string' && value !== ''
  const removedCount = state.lastSeenAt
  // A marker must not name another marker, must remove at least 1 and must carry no positive count
  // of its own.
  const isSound =
    isName(aliasKey) &&
    !isAliasRemovalMarkerKey(aliasKey) &&
    isName(counterNodeId) &&
    Number.isSafeInteger(removedCount) &&
    removedCount >= 1 &&
    !Object.values(state.counters).some((count) => count > 0)
  return isSound ? { aliasKey, counterNodeId, removedCount } : null
}

/**
 * Markers for node A at 3 and node B at 2 become one removal with the floor A 3, B 2 and the later
 * of their stamps.
 */
export function indexAliasRemovalMarkers(aliases: Aliases): ReadonlyMap<string, RemovalOfAlias> {
  const index = new Map<string, RemovalOfAlias>()
  for (const [key, state] of Object.entries(aliases)) {
    const marker = parseAliasRemovalMarker(key, state)
    if (!marker) continue
    const { aliasKey, counterNodeId, removedCount } = marker
    const removal = index.get(aliasKey) ?? { floor: copyDictionaryMap(), latestStamp: '' }
    removal.floor[counterNodeId] = Math.max(dictionaryValue(removal.floor, counterNodeId) ?? 0, removedCount)
    removal.latestStamp = maxHlc(removal.latestStamp, state.textStamp)
    index.set(aliasKey, removal)
  }
  return index
}

/**
 * The floor is taken off node by node and never below zero. Counters A 5, B 2 over a floor A 3, B
 * 4 show 2; subtracting the totals would show 0 and lose what A counted since.
 */
export const readAliasVisibleCount = (counters: Counters, floor?: DictionaryMap<number>) =>
  Object.entries(counters).reduce(
    (total, [node, count]) => total + Math.max(0, positiveCount(count) - (dictionaryValue(floor, node) ?? 0)),
    0,
  )

/**
 * Without a removal the plain count is returned, even 0. After one, an alias with nothing above
 * its floor still shows as 1 if its text was stamped later than the removal.
 */
export function readAliasStateVisibleCount(state: DictionaryAliasState, removal?: RemovalOfAlias): number {
  const count = readAliasVisibleCount(state.counters, removal?.floor)
  if (count > 0 || !removal) return count
  // Written again after it was removed.
  return state.textStamp > removal.latestStamp ? 1 : 0
}

/** The aliases without those that were removed long ago; the same map when there are none. */
export function gcExpiredRemovedAliases(aliases: Aliases, cutoffMs: number): Aliases {
  const expired = new Set<string>()
  for (const [aliasKey, removal] of indexAliasRemovalMarkers(aliases)) {
    const state = dictionaryValue(aliases, aliasKey)
    // Markers may outlive or precede the alias they name, so a missing state counts as hidden.
    const isHidden = !state || readAliasStateVisibleCount(state, removal) === 0
    if (isHidden && hlcWallMs(removal.latestStamp) < cutoffMs) expired.add(aliasKey)
  }
  if (expired.size === 0) return aliases
  const kept = copyDictionaryMap<DictionaryAliasState>()
  // A marker is judged by the alias it names, so both go at once. If the marker went alone, the
  // old counts would show again.
  for (const [key, state] of Object.entries(aliases))
    if (!expired.has(parseAliasRemovalMarker(key, state)?.aliasKey ?? key)) kept[key] = state
  return kept
}

export type MovedAliasResolver = (termKey: string, incarnation: DictionaryIncarnation) => Aliases

/**
 * Aliases that other replicas added to a term after it was renamed here reached its dead form. The resolver finds them
 * along the moves.
 */
export function createMovedAliasResolver({ records }: DictionarySyncState): MovedAliasResolver {
  // Dead incarnations by the leading part of their tag, which narrows the search for the source of
  // a move to those of the same moment.
  const dead = new Map<string, { termKey: string; tag: Stamp; incarnation: DictionaryIncarnation }[]>()
  for (const [termKey, record] of Object.entries(records))
    for (const [tag, incarnation] of Object.entries(record.incarnations)) {
      if (dictionaryValue(record.tombstones, tag) === undefined) continue
      const moment = tag.slice(0, HLC_PREFIX_LENGTH)
      const group = dead.get(moment) ?? []
      group.push({ termKey, tag, incarnation })
      dead.set(moment, group)
    }
  const resolved = new Map<string, Aliases>()
  const underWay = new Set<string>()

  const resolve: MovedAliasResolver = (termKey, incarnation) => {
    // The term key belongs to the identity because the derived tag depends on it as well.
    const identity = `${incarnation.tag}\0${termKey}`
    const known = resolved.get(identity)
    if (known) return known
    // Renamed back and forth.
    if (underWay.has(identity)) return incarnation.aliases
    underWay.add(identity)
    let { aliases } = incarnation
    // The shared moment is only a hint; the derived tag must match exactly. After renames from a
    // to b to c, resolving c reaches b, and through it a.
    for (const source of dead.get(incarnation.tag.slice(0, HLC_PREFIX_LENGTH)) ?? [])
      if (source.incarnation !== incarnation && deriveMoveTag(source.tag, termKey) === incarnation.tag)
        aliases = uniteDictionaryMaps(aliases, resolve(source.termKey, source.incarnation), mergeAliasStates)
    underWay.delete(identity)
    resolved.set(identity, aliases)
    return aliases
  }
  return resolve
}
