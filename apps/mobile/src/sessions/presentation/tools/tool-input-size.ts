/** What a unit of a text takes in JSON, where quotes, controls and lone surrogates are escaped. */
function unitBytes(text: string, at: number, escaped: boolean): number {
  const unit = text.charCodeAt(at)
  if (unit < 0x80) {
    if (!escaped) return 1
    if (unit === 0x22 || unit === 0x5c || (unit >= 0x08 && unit <= 0x0d && unit !== 0x0b)) return 2
    return unit < 0x20 ? 6 : 1
  }
  if (unit < 0x800) return 2
  if (unit < 0xd800 || unit > 0xdfff) return 3
  const next = unit < 0xdc00 ? text.charCodeAt(at + 1) : 0
  if (next >= 0xdc00 && next <= 0xdfff) return 4
  return escaped ? 6 : 3
}

class Budget {
  left: number
  constructor(bytes: number) {
    this.left = bytes
  }
  get isSpent(): boolean {
    return this.left < 0
  }
  text(text: string, escaped: boolean): void {
    for (let at = 0; at < text.length && !this.isSpent; at += 1) {
      const bytes = unitBytes(text, at, escaped)
      this.left -= bytes
      if (bytes === 4) at += 1
    }
  }
  quoted(text: string): void {
    this.left -= 2
    this.text(text, true)
  }
}

/** Deeper than any input, so that a value which holds itself comes to an end. */
const MAX_DEPTH = 500

const isPlain = (value: object) => {
  const prototype = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

/** Counts a value into the budget; false for what is no JSON value. */
function measure(value: unknown, budget: Budget, depth: number): boolean {
  if (budget.isSpent) return true
  if (typeof value === 'string') budget.quoted(value)
  else if (value === null || value === true || (typeof value === 'number' && !Number.isFinite(value))) budget.left -= 4
  else if (value === false) budget.left -= 5
  else if (typeof value === 'number') budget.left -= JSON.stringify(value).length
  else if (typeof value !== 'object' || depth > MAX_DEPTH) return false
  else if (Array.isArray(value)) measureList(value, budget, depth + 1)
  else return isPlain(value) && measureRecord(value as Record<string, unknown>, budget, depth + 1)
  return true
}

function measureList(list: readonly unknown[], budget: Budget, depth: number): void {
  budget.left -= 2 + Math.max(0, list.length - 1)
  for (const element of list) {
    if (budget.isSpent) return
    if (!measure(element, budget, depth)) budget.left -= 4
  }
}

function measureRecord(record: Record<string, unknown>, budget: Budget, depth: number): boolean {
  budget.left -= 2
  let isFirst = true
  for (const key in record) {
    if (budget.isSpent) return true
    if (record[key] === undefined) continue
    if (!isFirst) budget.left -= 1
    isFirst = false
    budget.quoted(key)
    budget.left -= 1
    if (!measure(record[key], budget, depth)) return false
  }
  return true
}

/**
 * Whether a value takes more than so many bytes as JSON; a text alone counts as it is. Looks no further than it must.
 * False for what cannot be written as JSON.
 */
export function isLargerThan(value: unknown, bytes: number): boolean {
  const budget = new Budget(bytes)
  if (typeof value === 'string') budget.text(value, false)
  else if (!measure(value, budget, 0)) return false
  return budget.isSpent
}
