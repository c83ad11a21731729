/** The list itself when no entry changed, so that callers can tell by identity that nothing applied. */
export function mapChanged<Entry>(list: readonly Entry[], change: (entry: Entry, index: number) => Entry): Entry[] {
  let changed = false
  const next = list.map((entry, index) => {
    const result = change(entry, index)
    if (result !== entry) changed = true
    return result
  })
  return changed ? next : (list as Entry[])
}
