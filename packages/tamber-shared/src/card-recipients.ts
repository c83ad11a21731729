export interface WispCardRecipient {
  /** As it was written. */
  address: string
  /** The name in front of it, or the address itself. */
  label: string
}

/** The recipients of a list as mails have it: names in quotation marks, comments and brackets may hold commas. */
export function wispCardRecipients(text: string): WispCardRecipient[] {
  const letters = [...text]
  const parts: string[] = []
  let start = 0
  let quoted = false
  let escaped = false
  let comments = 0
  let angles = 0
  for (const [at, letter] of letters.entries()) {
    if (escaped) {
      escaped = false
      continue
    }
    if (letter === '\\' && (quoted || comments > 0)) {
      escaped = true
      continue
    }
    if (letter === '"' && comments === 0) quoted = !quoted
    if (quoted) continue
    if (letter === '(') comments += 1
    else if (letter === ')') comments = Math.max(0, comments - 1)
    if (comments > 0) continue
    if (letter === '<') angles += 1
    else if (letter === '>') angles = Math.max(0, angles - 1)
    if ((letter === ',' || letter === ';') && angles === 0) {
      parts.push(letters.slice(start, at).join(''))
      start = at + 1
    }
  }
  parts.push(letters.slice(start).join(''))
  return parts
    .map((part) => part.trim())
    .filter(Boolean)
    .map((address) => ({ address, label: labelOf(address) }))
}

function labelOf(address: string): string {
  const name = /^([^\r\n]+?)\s*<[^<>]*>$/.exec(address)?.[1]?.trim() ?? address
  return name.replace(/^"(.*)"$/, '$1').replace(/\\(["\\])/g, '$1')
}

/** How wide one list of recipients would be. */
export interface RecipientWidths {
  label: number
  chips: readonly number[]
  /** Of the mark that says how many are not shown, by their number. */
  more: readonly number[]
}

function widthOf({ label, chips, more }: RecipientWidths, shown: number, gap: number): number {
  const hidden = chips.length - shown
  const tail = hidden > 0 || chips.length === 0 ? (more[hidden] ?? 0) : -gap
  return label + gap + chips.slice(0, shown).reduce((sum, chip) => sum + chip + gap, 0) + tail
}

/** How many recipients of each list fit into one line: the widest list gives way first. */
export function fitWispCardRecipients(available: number, groups: readonly RecipientWidths[], gap = 4): number[] {
  const shown = groups.map(({ chips }) => chips.length)
  const widths = () => groups.map((group, at) => widthOf(group, shown[at] ?? 0, gap))
  const total = () => widths().reduce((sum, width) => sum + width, 0)
  const change = (at: number, by: number) => {
    shown[at] = (shown[at] ?? 0) + by
  }
  while (total() > available) {
    const now = widths()
    const several = shown.flatMap((count, at) => (count > 1 ? [at] : []))
    const widest = several.sort((a, b) => (now[b] ?? 0) - (now[a] ?? 0) || a - b)[0]
    const next = widest ?? shown.lastIndexOf(1)
    if (next < 0) break
    change(next, -1)
  }
  groups.forEach(({ chips }, at) => {
    while ((shown[at] ?? 0) < chips.length) {
      change(at, 1)
      if (total() <= available) continue
      change(at, -1)
      break
    }
  })
  return shown
}
