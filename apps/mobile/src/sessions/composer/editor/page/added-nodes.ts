import type { ComposerNode } from '../../document/composer-document'

/** Characters and pieces, one by one. A piece that has not been touched is the same object. */
const unitsOf = (nodes: readonly ComposerNode[]) =>
  nodes.flatMap((node): (string | ComposerNode)[] =>
    node.type === 'text' && node.slashCommand === undefined ? node.text.split('') : [node],
  )

/** What one state of a text has more than an earlier one. */
export function addedNodes(before: readonly ComposerNode[], now: readonly ComposerNode[]): ComposerNode[] {
  const old = unitsOf(before)
  const units = unitsOf(now)
  const most = Math.min(old.length, units.length)
  let start = 0
  while (start < most && old[start] === units[start]) start++
  let end = 0
  while (end < most - start && old.at(-1 - end) === units.at(-1 - end)) end++
  return units
    .slice(start, units.length - end)
    .map((unit) => (typeof unit === 'string' ? { type: 'text', text: unit } : unit))
}
