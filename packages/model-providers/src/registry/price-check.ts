/*
 * Gives the first fault in reference prices of unknown shape as a sentence, or null. Each price is
 * checked for itself, then the prices before the first faulty one are searched for overlaps within
 * one currency and variant. That search relies on the first check, since it compares days as text
 * and takes every token band to be non-empty. Groups of prices run through the same list check.
 * Token bands and day ranges both include their start and leave out their end.
 */
import { isRecord, type PlainRecord } from 'tamber-shared/is-record'
import { MODEL_ACCESS_CURRENCIES, MODEL_PRICE_VARIANTS } from '../vocabulary.ts'
import { optionalNumberError, otherFieldError } from './field-messages.ts'
import type { ReferencePrice } from './registry-record.ts'
import { isCalendarDay, isPlainHttpsUrl, isSlug } from './value-checks.ts'

const AMOUNTS = ['inputPerMtok', 'outputPerMtok', 'cacheReadPerMtok', 'cacheWritePerMtok', 'cacheWrite1hPerMtok']
const FIELDS = [
  'currency',
  'variant',
  ...AMOUNTS,
  'minInputTokens',
  'maxInputTokens',
  'effectiveFrom',
  'effectiveUntil',
  'source',
]
const isAmongst = (list: readonly unknown[], value: unknown) => list.includes(value)

export function referencePriceError(price: unknown, path: string): string | null {
  if (!isRecord(price)) return `${path} must be an object`
  const other = otherFieldError(price, FIELDS, path)
  if (other) return other
  if (!isAmongst(MODEL_ACCESS_CURRENCIES, price.currency)) return `${path}.currency must be CNY or USD`
  if (!isAmongst(MODEL_PRICE_VARIANTS, price.variant)) return `${path}.variant must be a supported price variant`
  for (const field of AMOUNTS) {
    const error = optionalNumberError(price[field], `${path}.${field}`, true)
    if (error) return error
  }
  // The loop lets a missing amount pass, so the two required ones are asked for here; the cache
  // amounts stay optional.
  if (price.inputPerMtok === undefined || price.outputPerMtok === undefined)
    return `${path} must declare inputPerMtok and outputPerMtok`
  for (const field of ['minInputTokens', 'maxInputTokens']) {
    const value = price[field]
    if (value !== undefined && !(Number.isInteger(value) && (value as number) >= 0))
      return `${path}.${field} must be a non-negative integer when present`
  }
  // The upper bound is exclusive and a missing lower bound counts as 0, so 10 to 10, or a maximum
  // of 0 alone, would hold no token count and is refused.
  if (price.maxInputTokens !== undefined && (price.maxInputTokens as number) <= ((price.minInputTokens as number) ?? 0))
    return `${path}.maxInputTokens must be greater than minInputTokens`
  if (!isCalendarDay(price.effectiveFrom)) return `${path}.effectiveFrom must be an ISO calendar date`
  if (price.effectiveUntil !== undefined) {
    if (!isCalendarDay(price.effectiveUntil)) return `${path}.effectiveUntil must be an ISO calendar date when present`
    // ISO days sort as text in the order of time. The end day is already out of force, so an end
    // equal to the start would leave no day.
    if (price.effectiveUntil <= price.effectiveFrom) return `${path}.effectiveUntil must be after effectiveFrom`
  }
  return sourceError(price.source, `${path}.source`)
}

function sourceError(source: unknown, path: string): string | null {
  if (!isRecord(source)) return `${path} must be an object`
  const other = otherFieldError(source, ['kind', 'url', 'verifiedAt'], path)
  if (other) return other
  if (source.kind !== 'provider-official') return `${path}.kind must be provider-official`
  if (!isPlainHttpsUrl(source.url)) return `${path}.url must be an HTTPS URL`
  return isCalendarDay(source.verifiedAt) ? null : `${path}.verifiedAt must be an ISO calendar date`
}

/**
 * An absent end counts as unbounded, and ranges that merely touch don't overlap: 0 to 10 against
 * 10 upward fails at 10 < 10.
 */
export function referencePriceRangesOverlap(a: ReferencePrice, b: ReferencePrice): boolean {
  return (
    a.currency === b.currency &&
    a.variant === b.variant &&
    (a.minInputTokens ?? 0) < (b.maxInputTokens ?? Infinity) &&
    (b.minInputTokens ?? 0) < (a.maxInputTokens ?? Infinity) &&
    (b.effectiveUntil === undefined || a.effectiveFrom < b.effectiveUntil) &&
    (a.effectiveUntil === undefined || b.effectiveFrom < a.effectiveUntil)
  )
}

/** The first price that overlaps an earlier one, and the first such one. Comparing every two takes seconds. */
function firstOverlap(prices: ReferencePrice[]): [later: number, earlier: number] | null {
  const groups = new Map<string, number[]>()
  prices.forEach((price, at) => {
    const key = `${price.currency} ${price.variant}`
    const group = groups.get(key)
    if (group) group.push(at)
    else groups.set(key, [at])
  })
  let later = Infinity
  for (const group of groups.values()) later = Math.min(later, firstOverlapping(prices, group))
  const price = prices[later]
  // Without an overlap later stays Infinity, the lookup gives undefined and the answer is null.
  // Otherwise findIndex stops at an earlier price before it reaches the price itself, which would
  // match too.
  return price ? [later, prices.findIndex((earlier) => referencePriceRangesOverlap(price, earlier))] : null
}

/** The shortest beginning of the group that holds an overlap ends with the price that caused it. */
function firstOverlapping(prices: ReferencePrice[], group: number[]): number {
  const overlapsWithin = (length: number) =>
    hasOverlap(group.slice(0, length).map((at) => prices[at] as ReferencePrice))
  if (!overlapsWithin(group.length)) return Infinity
  let sound = 0
  let faulty = group.length
  // The first `sound` prices hold no overlap and the first `faulty` ones do; adding prices never
  // removes an overlap, so halving works. For a group [1, 2] that clashes, middle 1 is free, sound
  // becomes 1, and group[1] gives position 2.
  while (faulty - sound > 1) {
    const middle = (sound + faulty) >> 1
    if (overlapsWithin(middle)) faulty = middle
    else sound = middle
  }
  return group[faulty - 1] as number
}

/** Sweeps over the days: the bands that hold on one day must lie side by side. */
function hasOverlap(prices: ReferencePrice[]): boolean {
  const events = prices.flatMap((price, at) => [
    { day: price.effectiveFrom, isEnd: false, at },
    ...(price.effectiveUntil === undefined ? [] : [{ day: price.effectiveUntil, isEnd: true, at }]),
  ])
  // What ends on a day makes room for what begins on it.
  events.sort((a, b) => (a.day < b.day ? -1 : a.day > b.day ? 1 : Number(b.isEnd) - Number(a.isEnd)))
  /** Side by side, so also in the order of their ends. */
  const holding: { from: number; until: number }[] = []
  // Finds the first held band that starts at or after the given count, or the end of the list.
  const placeOf = (from: number) => {
    let low = 0
    let high = holding.length
    while (low < high) {
      const middle = (low + high) >> 1
      if ((holding[middle]?.from ?? 0) < from) low = middle + 1
      else high = middle
    }
    return low
  }
  for (const { isEnd, at } of events) {
    const from = prices[at]?.minInputTokens ?? 0
    const until = prices[at]?.maxInputTokens ?? Infinity
    // Held bands are disjoint and sorted, so an ending band is found by its start alone, and a new
    // one can clash only with its two neighbours. With 0 to 11 held, a band from 10 gets place 1,
    // and 11 > 10 reports the overlap.
    const place = placeOf(from)
    if (isEnd) holding.splice(place, 1)
    else if ((holding[place - 1]?.until ?? 0) > from || (holding[place]?.from ?? Infinity) < until) return true
    else holding.splice(place, 0, { from, until })
  }
  return false
}

export function referencePricesError(prices: unknown, path: string): string | null {
  if (!Array.isArray(prices)) return `${path} must be an array`
  // Prices from the faulty one on must not reach the overlap search, which reads their fields
  // unchecked.
  const faultAt = prices.findIndex((price, at) => referencePriceError(price, `${path}[${at}]`) !== null)
  // An overlap among the prices before the faulty one is met first.
  const sound = (faultAt < 0 ? prices : prices.slice(0, faultAt)) as ReferencePrice[]
  const overlap = firstOverlap(sound)
  if (overlap) return `${path}[${overlap[0]}] overlaps referencePrices[${overlap[1]}] for the same currency and variant`
  return faultAt < 0 ? null : referencePriceError(prices[faultAt], `${path}[${faultAt}]`)
}

export function referencePriceGroupsError(groups: unknown): string | null {
  if (!Array.isArray(groups) || groups.length > 32)
    return 'baseModel.referencePriceGroups must be an array of at most 32 groups'
  const seen = new Set<unknown>()
  for (const group of groups as PlainRecord[]) {
    // Any of these faults gives the same general sentence. The id has to pass as a slug before it
    // goes into the path below.
    if (!isRecord(group) || otherFieldError(group, ['id', 'prices'], '') || !isSlug(group.id))
      return 'baseModel.referencePriceGroups contains an invalid group'
    if (seen.has(group.id)) return 'baseModel.referencePriceGroups ids must be unique'
    seen.add(group.id)
    const error = referencePricesError(group.prices, `baseModel.referencePriceGroups.${group.id}.prices`)
    if (error) return error
  }
  return null
}
