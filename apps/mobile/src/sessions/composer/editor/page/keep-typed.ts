import type { ComposerNode } from '../../document/composer-document'
import { withoutGaps } from './editor-dom'

type Nodes = readonly ComposerNode[]

/** Characters and pieces, one by one, each in a form that can be compared. */
const unitsOf = (nodes: Nodes): string[] =>
  nodes.flatMap((node) =>
    node.type === 'text' && node.slashCommand === undefined ? [...withoutGaps(node.text)] : JSON.stringify(node),
  )
const nodesOf = (units: readonly string[]): ComposerNode[] =>
  units.map((unit) => (unit.startsWith('{"') ? JSON.parse(unit) : { type: 'text', text: unit }))

/** The one stretch in which a later text is another: what stood there, and what came in its place. */
function changeOf(before: readonly string[], after: readonly string[], mostBehind = after.length) {
  let rest = 0
  const mostRest = Math.min(before.length, mostBehind)
  while (rest < mostRest && before.at(-1 - rest) === after.at(-1 - rest)) rest++
  const mostStart = Math.min(before.length, after.length) - rest
  let start = 0
  while (start < mostStart && before[start] === after[start]) start++
  return { start, end: before.length - rest, added: after.slice(start, after.length - rest) }
}

interface Texts {
  /** What the app had before its text. */
  known: Nodes
  /** What the user sees, on both sides of the caret. */
  shown: { before: Nodes; after: Nodes }
  /** The app's text. */
  given: Nodes
}

/** The app's text with what was typed since it was made, cut where the user is writing; null when nothing was. */
export function keepTyped({ known, shown, given }: Texts): { before: ComposerNode[]; after: ComposerNode[] } | null {
  const base = unitsOf(known)
  const behind = unitsOf(shown.after)
  const typed = changeOf(base, [...unitsOf(shown.before), ...behind], behind.length)
  if (typed.start === typed.end && typed.added.length === 0) return null
  const units = unitsOf(given)
  const made = changeOf(base, units)
  const madeEnd = made.start + made.added.length
  let [from, to] = [typed.start, typed.end]
  if (typed.start >= made.end) {
    from += madeEnd - made.end
    to += madeEnd - made.end
    // In the same place the app's text comes first, and nothing of it goes.
  } else if (typed.end > made.start) from = to = madeEnd
  return { before: nodesOf([...units.slice(0, from), ...typed.added]), after: nodesOf(units.slice(to)) }
}
