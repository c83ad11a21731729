interface ViewableRow {
  key: string
  isViewable: boolean
}

/** Which rows are on screen. A scroll wakes only the rows that came or went. */
export class MessageListVisibility {
  protected visibleKeys = new Set<string>()
  private readonly listeners = new Map<string, Set<() => void>>()

  isVisible(key: string): boolean {
    return this.visibleKeys.has(key)
  }

  subscribe(key: string, listener: () => void): () => void {
    const watchers = this.listeners.get(key) ?? new Set()
    this.listeners.set(key, watchers.add(listener))
    return () => {
      watchers.delete(listener)
      if (watchers.size === 0 && this.listeners.get(key) === watchers) this.listeners.delete(key)
    }
  }

  /** Takes all rows of one report. */
  update(rows: readonly ViewableRow[]): void {
    const before = this.visibleKeys
    const after = new Set(rows.filter((row) => row.isViewable).map((row) => row.key))
    this.visibleKeys = after
    const changed = [...before].filter((key) => !after.has(key)).concat([...after].filter((key) => !before.has(key)))
    for (const key of changed) for (const listener of [...(this.listeners.get(key) ?? [])]) listener()
  }
}

interface RowLayout {
  y: number
  height: number
}

/** The same for a conversation in a plain scroll view, which works out for itself what can be seen. */
export class ScrollViewMessageVisibility extends MessageListVisibility {
  private readonly layouts = new Map<string, RowLayout>()
  private offsetY = 0
  private height = 0
  private active = true

  setActive(active: boolean): void {
    this.active = active
    this.refresh()
  }
  setViewport(offsetY: number, height: number): void {
    this.offsetY = offsetY
    this.setHeight(height)
  }
  setHeight(height: number): void {
    this.height = height
    this.refresh()
  }
  setLayout(key: string, layout: RowLayout): void {
    this.layouts.set(key, layout)
    this.refresh()
  }
  /** Forgets the rows that are no longer among the keys. */
  retain(keys: readonly string[]): void {
    const kept = new Set(keys)
    for (const key of [...this.layouts.keys()]) if (!kept.has(key)) this.layouts.delete(key)
    this.refresh()
  }

  refresh(): void {
    const bottom = this.offsetY + this.height
    const canShow = this.active && this.height > 0
    this.update(
      [...this.layouts].map(([key, { y, height }]) => ({
        key,
        isViewable: canShow && height > 0 && y < bottom && y + height > this.offsetY,
      })),
    )
  }
}
