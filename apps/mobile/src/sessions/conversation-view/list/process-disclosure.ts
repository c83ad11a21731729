import { createStore } from '@/lib/store'
import type { MessageListMetrics } from './list-metrics'

interface DisclosureList {
  read(): MessageListMetrics
  suspendFollow(): void
  onResume?(): void
}

/**
 * While someone opens and closes blocks of work, the list stays where they look: it stops following its end, and blank
 * space below the last row stands in for a block that closes.
 */
export class ProcessDisclosureViewport {
  readonly footerHeight = createStore(0)
  inspecting = false
  private readonly list: DisclosureList

  constructor(list: DisclosureList) {
    this.list = list
  }

  /** Before a block of this height closes; 0 before one opens. */
  readonly inspect = (closingHeight: number): void => {
    this.inspecting = true
    this.list.suspendFollow()
    if (closingHeight <= 0) return
    const { offsetY, viewportHeight, contentHeight } = this.list.read()
    const footer = this.footerHeight.get()
    this.footerHeight.set(Math.max(footer, offsetY + viewportHeight - contentHeight + footer + closingHeight))
  }

  resume(): void {
    this.inspecting = false
    this.list.onResume?.()
    this.footerHeight.set(0)
  }

  /** True when the user has come back to the end by hand. */
  scroll(offsetY: number, previousOffsetY: number, userControls: boolean, atEnd: boolean): boolean {
    if (!this.inspecting || !userControls) return false
    const distance = previousOffsetY - offsetY
    if (distance > 0) this.footerHeight.set((height) => Math.max(0, height - distance))
    if (distance >= 0 || !atEnd) return false
    this.resume()
    return true
  }
}
