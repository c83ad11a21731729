import { foldProjectOrderKey } from '@/labels/projects/project-order-keys'

/** Orders are lists of project keys. They name more projects than are shown: those keep their places. */

export const normalizeProjectKey = (key: string): string => key.trim()
export const normalizeProjectKeyList = (keys: readonly string[]): string[] => [
  ...new Set(keys.map(normalizeProjectKey).filter(Boolean)),
]

/** The saved order applied to the projects that exist now; those never ordered follow. */
export function reconcileManualProjectOrder(saved: readonly string[], current: readonly string[]): string[] {
  const byFold = new Map<string, string>()
  for (const key of normalizeProjectKeyList(current)) {
    const fold = foldProjectOrderKey(key)
    if (!byFold.has(fold)) byFold.set(fold, key)
  }
  const order = new Set<string>()
  for (const key of normalizeProjectKeyList(saved)) {
    const known = byFold.get(foldProjectOrderKey(key))
    if (known !== undefined) order.add(known)
  }
  for (const key of byFold.values()) order.add(key)
  return [...order]
}
export const normalizeManualProjectOrder = reconcileManualProjectOrder

/** The shown projects change places among themselves. */
export function mergeVisibleReorder(full: readonly string[], reordered: readonly string[]): string[] {
  const queue = [...reordered]
  const shown = new Set(reordered)
  const merged = full.map((key) => (shown.has(key) ? (queue.shift() ?? key) : key))
  return [...merged, ...queue]
}

export const snapshotManualProjectOrder = (current: readonly string[], visible: readonly string[]): string[] =>
  mergeVisibleReorder(reconcileManualProjectOrder([], visible), current)

const clamp = (value: number, max: number): number => Math.min(max, Math.max(0, Math.round(value)))

/** `dropIndex` counts among the other shown projects. Null when nothing changes. */
export function reorderVisibleProjectByDropIndex(
  stored: readonly string[],
  visibleKeys: readonly string[],
  projectKey: string,
  dropIndex: number,
): string[] | null {
  const visible = normalizeProjectKeyList(visibleKeys)
  const key = normalizeProjectKey(projectKey)
  if (!visible.includes(key)) return null
  const others = visible.filter((other) => other !== key)
  const reordered = others.toSpliced(clamp(dropIndex, others.length), 0, key)
  if (reordered.every((other, at) => other === visible[at])) return null
  return mergeVisibleReorder(reconcileManualProjectOrder(stored, [...stored, ...visible]), reordered)
}

/** A long list has drawn only some of its headers: finds the place among all of them. */
export function resolveVirtualizedDropIndex(
  allKeys: readonly string[],
  renderedKeys: readonly string[],
  projectKey: string,
  dropIndex: number,
): number | null {
  const all = normalizeProjectKeyList(allKeys)
  const key = normalizeProjectKey(projectKey)
  const rendered = normalizeProjectKeyList(renderedKeys).filter((other) => all.includes(other))
  if (!rendered.includes(key)) return null
  const others = all.filter((other) => other !== key)
  if (rendered.length === all.length) return clamp(dropIndex, others.length)
  const near = rendered.filter((other) => other !== key)
  if (near.length === 0) return null
  const next = near[clamp(dropIndex, near.length)]
  return next === undefined ? others.indexOf(near.at(-1) as string) + 1 : others.indexOf(next)
}

/** `layouts` are the headers of the other projects from top to bottom, in the window. */
export function projectDropIndexFromY(layouts: readonly { y: number; height: number }[], y: number): number {
  const at = layouts.findIndex((layout) => y < layout.y + layout.height / 2)
  return at < 0 ? layouts.length : at
}
