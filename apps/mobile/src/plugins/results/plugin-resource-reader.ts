/*
 * Loads a plugin's card, hands it to `show`, and reads it again after reported changes or, for
 * cards with pull requests, each minute. All reads go through `load`, and the `loads` counter
 * decides whether an answer still matters when it arrives. Timers come from the injected clock;
 * the owner must call `end` to cancel both.
 */
import { remoteErrorCode } from 'tamber-shared/remote-errors'
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { errorMessage } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import type { RemoteBlock } from '@/resources/remote-resource-blocks'
import { CARD_ACTIONS, type ShownCard } from './followed-card'

const CHANGE_DELAY_MS = 200
const REFRESH_MS = 60_000
const GONE = /NOT_FOUND|FORBIDDEN|UNAUTHORIZED/
const PULL_REQUEST = /^https:\/\/(?:www\.)?github\.com\/[\w.-]+\/[\w.-]+\/pull\/\d+(?:$|[/?#])/

/** Empty until something was read. */
export interface PluginResource extends Partial<ShownCard> {
  readonly error: boolean
}

/** Pull requests change without the computer telling of it. */
function showsPullRequests(blocks: readonly RemoteBlock[]): boolean {
  return blocks.some(({ primitive, data }) => {
    if (primitive !== CARD_ACTIONS || typeof data?.supersededBy === 'string') return false
    if (Array.isArray(data?.prStatus) && data.prStatus.length > 0) return true
    const items = Array.isArray(data?.items) ? data.items.map(asRecord) : []
    return items.some((item) => item && ('prState' in item || PULL_REQUEST.test(String(item.url))))
  })
}

interface ReaderOptions {
  read(): Promise<ShownCard>
  isForeground(): boolean
  show(next: (previous: PluginResource | null) => PluginResource): void
  clock?: Clock
}

/** Keeps what a plugin made for a task true while somebody looks at it. */
export class PluginResourceReader {
  private readonly options: ReaderOptions
  private readonly clock: Clock
  private loads = 0
  /**
   * Survives a passing failure, so the minute timer is set again; cleared when the card is gone.
   */
  private refreshing = false
  private planned: Timer | null = null
  private delayed: Timer | null = null

  constructor(options: ReaderOptions) {
    this.options = options
    this.clock = options.clock ?? systemClock
  }

  async load(): Promise<void> {
    const { isForeground, read, show } = this.options
    // Cancels the planned refresh and outdates earlier reads. It precedes the foreground check, so
    // a load in the background leaves no refresh planned.
    this.pause()
    if (!isForeground()) return
    // Must be taken after `pause`, which raises the counter.
    const load = this.loads
    try {
      const card = await read()
      if (load !== this.loads) return
      this.refreshing = showsPullRequests(card.blocks)
      show(() => ({ ...card, error: card.blocks.length === 0 }))
    } catch (error) {
      if (load !== this.loads) return
      const isGone = GONE.test(`${remoteErrorCode(error)} ${errorMessage(error)}`)
      if (isGone) this.refreshing = false
      // Spreading `false` adds nothing, so a missing card leaves only `error: true`, while other
      // failures keep the previous blocks.
      show((previous) => ({ ...(!isGone && previous), error: true }))
    }
    if (this.refreshing) this.planned = this.clock.setTimeout(() => void this.load(), REFRESH_MS)
  }

  /** Changes come in groups: one read answers them all. */
  noteChange(): void {
    // The first timer stands: changes at 0 and 150 ms share the read at 200 ms.
    this.delayed ??= this.clock.setTimeout(() => {
      this.delayed = null
      void this.load()
    }, CHANGE_DELAY_MS)
  }

  /** Whatever is on its way comes too late. */
  pause(): void {
    // Leaves a delayed change waiting, so that one can still start a load; `end` cancels it as
    // well.
    this.loads += 1
    this.clock.clearTimeout(this.planned)
    this.planned = null
  }

  end(): void {
    this.pause()
    this.clock.clearTimeout(this.delayed)
  }
}
