/** The members of render items that lead to file changes. */
interface ItemWithDiffs {
  type: string
  tools?: readonly { diff?: unknown }[]
  children?: readonly ItemWithDiffs[]
  childItems?: readonly ItemWithDiffs[]
}

/** How many calls with a file change the items show, work groups included. */
export function countMessageRenderItemDiffs(items: readonly ItemWithDiffs[]): number {
  return items.reduce((total, { type, tools = [], children = [] }) => {
    if (type === 'tool_group') return total + tools.filter(({ diff }) => diff).length
    return type === 'work_group' ? total + countMessageRenderItemDiffs(children) : total
  }, 0)
}

/** The same, with what subagents changed. */
export function countMobileRenderItemDiffs(items: readonly ItemWithDiffs[]): number {
  return items.reduce(
    (total, item) =>
      total +
      (item.type === 'subagent_group'
        ? countMobileRenderItemDiffs(item.childItems ?? [])
        : countMessageRenderItemDiffs([item])),
    0,
  )
}
