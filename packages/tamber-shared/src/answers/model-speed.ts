/*
 * Converts the speed tier inside payloads of chosen channels. Both exported functions look at the
 * channel first and then run the same recursive walk, which differs only in the codec it is given.
 * The walk copies a record at its first change and leaves the input as it was. Where nothing
 * changed, the same object comes back, up to the whole payload, so callers can compare by
 * identity.
 */
import { isRecord, type PlainRecord } from '../is-record.ts'
import { mapChanged } from './map-changed.ts'

/**
 * The "ultrafast" speed tier has two forms: hosts that know only a yes or no keep `fast: true` and name the tier beside
 * it; the phone holds the word in the flag itself.
 */
const TIER = 'ultrafast'
/**
 * The tier of a flag is kept under the same name with `Tier` added, as in `fastModeTier`.
 */
const FLAGS = ['fastMode', 'fast']
/**
 * Here the value is a map from model to flag, and the tiers are a second map whose name ends in
 * `Tiers`.
 */
const FLAG_MAPS = ['fastModeByModel', 'fastByModel']
/**
 * Arrays count as levels too: in `{sessions: [row]}` the row has depth 2. What lies deeper than 16
 * is returned as it is, which also ends the walk on a cycle.
 */
const MAX_DEPTH = 16

const CHANNEL_PREFIXES = [
  'local-db:sessions:',
  'local-db:bots:',
  'tamber:model-favorites:',
  'tamber:schedule:',
  'tamber:session-model-pref:',
]
const CHANNELS = new Set([
  'tamber:list-active',
  'tamber:get-new-tamber-defaults',
  'tamber:new-tamber-draft:changed',
  'tamber:session-sync',
])
/**
 * The walk enters these members only. A pair below any other name stays in its old form, so a new
 * container of speed flags needs an entry here.
 */
const SEARCHED_FIELDS = [
  'sessions',
  'session',
  'items',
  'value',
  'patch',
  'state',
  'runtime',
  'runtimeBaseline',
  'runtimeEffective',
  'pendingMutation',
  'profile',
  'effectiveProfile',
  'baseline',
  'modelChain',
  'modelChainOverride',
  'modelOverride',
  'favorites',
  'capabilities',
  'claudeCode',
  'codex',
  'pi',
]

/** The phone's form to the host's. */
export function encodeModelSpeedPayload<Payload>(channel: string, payload: Payload): Payload {
  return carriesSpeed(channel) ? (rewrite(payload, encodeFlag, 0) as Payload) : payload
}

/** The host's form to the phone's; what already has it stays as it is. */
export function decodeModelSpeedPayload<Payload>(channel: string, payload: Payload): Payload {
  return carriesSpeed(channel) ? (rewrite(payload, decodeFlag, 0) as Payload) : payload
}

function carriesSpeed(channel: string): boolean {
  return CHANNELS.has(channel) || CHANNEL_PREFIXES.some((prefix) => channel.startsWith(prefix))
}

/** Flag and tier in the other form, or null when this pair says nothing about the tier. */
type FlagCodec = (flag: unknown, tier: unknown) => { flag: unknown; tier: string | undefined } | null
/**
 * The flag alone decides, because the phone's form has no tier beside it. A plain `true` gives
 * null and stays.
 */
const encodeFlag: FlagCodec = (flag) => (flag === TIER ? { flag: true, tier: TIER } : null)
const decodeFlag: FlagCodec = (flag, tier) => (flag === true && tier === TIER ? { flag: TIER, tier: undefined } : null)

function rewrite(value: unknown, codec: FlagCodec, depth: number): unknown {
  if (depth > MAX_DEPTH) return value
  if (Array.isArray(value)) return mapChanged(value, (entry) => rewrite(entry, codec, depth + 1))
  if (!isRecord(value)) return value
  let next = value
  // Undefined removes the member instead of storing it, so a decoded record keeps no empty
  // `fastModeTier`.
  const put = (name: string, member: unknown) => {
    if (next === value) next = { ...value }
    if (member === undefined) delete next[name]
    else next[name] = member
  }

  // Flags are read from `value`, not from the copy, so an earlier `put` cannot influence a later
  // test.
  for (const name of FLAGS) {
    const changed = Object.hasOwn(value, name) ? codec(value[name], value[`${name}Tier`]) : null
    if (!changed) continue
    put(name, changed.flag)
    put(`${name}Tier`, changed.tier)
  }
  for (const name of FLAG_MAPS) {
    const changed = isRecord(value[name]) ? rewriteMap(value[name], value[`${name}Tiers`], codec) : null
    if (!changed) continue
    put(name, changed.flags)
    put(`${name}Tiers`, changed.tiers)
  }
  // The keys of this record are providers, not known names, so every entry is walked by itself.
  const memory = value.providerModelMemory
  if (isRecord(memory)) {
    const entries = Object.entries(memory)
    const changed = mapChanged(entries, (entry) => {
      const inner = rewrite(entry[1], codec, depth + 1)
      // The old pair has to be returned when its value is the same, else `mapChanged` would report
      // a change each time.
      return inner === entry[1] ? entry : ([entry[0], inner] as [string, unknown])
    })
    if (changed !== entries) put('providerModelMemory', Object.fromEntries(changed))
  }
  for (const name of SEARCHED_FIELDS) {
    if (!Object.hasOwn(value, name)) continue
    const inner = rewrite(value[name], codec, depth + 1)
    if (inner !== value[name]) put(name, inner)
  }
  return next
}

function rewriteMap(flags: PlainRecord, tiers: unknown, codec: FlagCodec) {
  const nextFlags = new Map(Object.entries(flags))
  const nextTiers = new Map(isRecord(tiers) ? Object.entries(tiers) : [])
  let anyChanged = false
  // With `{a: true}` and tiers `{a: 'ultrafast'}`, decoding sets `a` to 'ultrafast' and drops its
  // tier. The tiers are then empty, so undefined goes back and the caller deletes the whole
  // member.
  for (const [model, flag] of Object.entries(flags)) {
    const changed = codec(flag, nextTiers.get(model))
    if (!changed) continue
    anyChanged = true
    nextFlags.set(model, changed.flag)
    if (changed.tier) nextTiers.set(model, changed.tier)
    else nextTiers.delete(model)
  }
  if (!anyChanged) return null
  return {
    flags: Object.fromEntries(nextFlags),
    tiers: nextTiers.size > 0 ? Object.fromEntries(nextTiers) : undefined,
  }
}
