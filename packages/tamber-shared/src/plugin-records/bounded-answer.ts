/**
 * Walks a value and refuses it once it is too large, too deep or not plain data. The budgets for
 * characters and entries are shared by the whole walk, not set anew for each branch.
 */
const MAX_CHARACTERS = 8_000_000
const MAX_ENTRIES = 49_999
const MAX_DEPTH = 24
const RESERVED = ['__proto__', 'constructor', 'prototype']

/** Plain data that can be walked through soon: whoever reads an answer of a computer asks this first. */
export function isBoundedPluginResponse(value: unknown): boolean {
  let characters = MAX_CHARACTERS
  let entries = MAX_ENTRIES
  const fits = (member: unknown, level: number): boolean => {
    if (typeof member === 'string') {
      characters -= member.length
      return characters >= 0
    }
    if (member === null || typeof member === 'boolean') return true
    if (typeof member === 'number') return Number.isFinite(member)
    if (typeof member !== 'object') return false
    for (const key in member) {
      if (!Object.hasOwn(member, key)) continue
      characters -= key.length
      entries -= 1
      // Array indexes count as keys too. The depth limit also ends a walk through a value that
      // contains itself.
      if (characters < 0 || entries < 0 || level > MAX_DEPTH || RESERVED.includes(key)) return false
      if (!fits((member as Record<string, unknown>)[key], level + 1)) return false
    }
    return true
  }
  return fits(value, 1)
}
