/*
 * Parses versions and puts them in order, to decide whether an app meets a plugin's minimum. Parts
 * stay digit strings, and comparison goes through the core first, then finished against
 * unfinished, then the prerelease parts one by one. Text that is no version makes parsing and
 * comparing give null.
 */
import { readText } from '../read-record.ts'

interface Identifier {
  numeric: boolean
  value: string
}
/** A version of the product, as Semantic Versioning writes it. What stands behind "+" never matters. */
export interface ProductVersion {
  core: string[]
  prerelease: Identifier[]
}
const VERSION =
  /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)(?:-([0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*))?(?:\+[0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*)?$/

export function parseZephynVersion(text: unknown): ProductVersion | null {
  const [, major, minor, patch, rest] = VERSION.exec(readText(text) ?? '') ?? []
  if (major === undefined || minor === undefined || patch === undefined) return null
  const prerelease = (rest?.split('.') ?? []).map((value) => ({ numeric: /^\d+$/.test(value), value }))
  // Refuses `01` but lets `0` and `01a` pass, since the last is not numeric.
  if (prerelease.some(({ numeric, value }) => numeric && /^0\d/.test(value))) return null
  return { core: [major, minor, patch], prerelease }
}

const order = <Value extends string | number>(one: Value, other: Value) => (one === other ? 0 : one < other ? -1 : 1)
/** Numbers of any length. */
const compareDigits = (one: string, other: string) => order(one.length, other.length) || order(one, other)

function comparePrereleases(one: readonly Identifier[], other: readonly Identifier[]): number {
  for (const [at, mine] of one.entries()) {
    const theirs = other[at]
    // All parts so far were equal and this side has more: `alpha.1` comes after `alpha`.
    if (!theirs) return 1
    // Numbers come before words, so `alpha.1` lies before `alpha.beta`.
    if (mine.numeric !== theirs.numeric) return mine.numeric ? -1 : 1
    const found = mine.numeric ? compareDigits(mine.value, theirs.value) : order(mine.value, theirs.value)
    if (found) return found
  }
  return order(one.length, other.length)
}

/** Null when one of them is no version. */
export function compareZephynVersions(one: unknown, other: unknown): number | null {
  const [a, b] = [parseZephynVersion(one), parseZephynVersion(other)]
  if (!a || !b) return null
  for (const [at, digits] of a.core.entries()) {
    // Without leading zeros the longer number is the larger: 9 against 10 is decided by length 1
    // against 2.
    const found = compareDigits(digits, b.core[at] ?? '')
    if (found) return found
  }
  // A finished version comes after everything that led to it.
  const [isFinished, isOtherFinished] = [a.prerelease.length === 0, b.prerelease.length === 0]
  // Both finished gives 0; 1.0.0 against 1.0.0-beta gives 1 - 0 = 1.
  if (isFinished || isOtherFinished) return Number(isFinished) - Number(isOtherFinished)
  return comparePrereleases(a.prerelease, b.prerelease)
}

/** An app of this version can load what asks for at least `minimum`. */
export function supportsZephynVersion(current: unknown, minimum?: unknown): boolean {
  if (minimum === undefined || minimum === null) return true
  if (readText(current, 32) === null || readText(minimum, 32) === null) return false
  const found = compareZephynVersions(current, minimum)
  if (found === null) return false
  // Builds numbered 0.0.0 meet every valid minimum, however high.
  return current === '0.0.0' || String(current).startsWith('0.0.0-') || found >= 0
}
