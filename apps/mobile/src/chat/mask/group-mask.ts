import { CodedError } from '@/lib/coded-error'
import { asRecord, readFitting } from '@/lib/read-record'
import { createStore } from '@/lib/store'
import { isOlder, type MaskState, type MissedMention, readMaskState, readMissedMention } from './mask-records'

export type MaskAction =
  { type: 'save'; settings: object } | { type: 'participate' } | { type: 'resume' } | { type: 'stop' }

/** Where the mask is kept: at the group's computer, or at the chat service. */
export interface MaskHost {
  state(): Promise<unknown>
  act(action: MaskAction): Promise<unknown>
  /** `readIds` are marked as read before the page is read. */
  mentions(before: string | undefined, readIds: readonly string[]): Promise<unknown>
  isCurrent(): boolean
}
interface View {
  state: MaskState | null
  mentions: readonly MissedMention[]
  /** Something has not reached the host or could not be read. */
  error: boolean
  saving: boolean
}
const NONE: View = { state: null, mentions: [], error: false, saving: false }

/** Who answers for the user in one group, and what the user has missed there. */
export class GroupMask {
  readonly view = createStore<View>(NONE)
  private readonly host: MaskHost
  private isLoading = false
  private wantsMore = false
  private isOver = false
  /** Seen by the user; the host does not know all of it yet. */
  private readonly seen = new Set<string>()
  private unsent: readonly string[] = []

  constructor(host: MaskHost) {
    this.host = host
  }
  end(): void {
    this.isOver = true
  }
  private isLive = (): boolean => !this.isOver && this.host.isCurrent()

  /** One reading at a time; asked for meanwhile, it runs once more. */
  load = async (): Promise<void> => {
    this.wantsMore = this.isLoading
    if (this.isLoading || !this.isLive()) return
    this.isLoading = true
    try {
      const state = readMaskState(await this.host.state())
      const mentions = state ? await this.readMentions() : []
      if (this.isLive()) this.view.set((view) => ({ ...view, state, mentions, error: false }))
    } catch (error) {
      if (this.isLive()) this.view.set((view) => (isGone(error) ? { ...NONE, error: true } : { ...view, error: true }))
    }
    this.isLoading = false
    if (this.wantsMore) await this.load()
  }

  private async readMentions(): Promise<MissedMention[]> {
    const found: MissedMention[] = []
    for (let before: string | undefined; this.isLive(); ) {
      const readIds = before ? [] : this.unsent
      const page = asRecord(await this.host.mentions(before, readIds))
      this.unsent = this.unsent.filter((id) => !readIds.includes(id))
      if (!Array.isArray(page?.mentions)) throw new CodedError('INVALID_MASK_RESPONSE')
      const mentions = readFitting(page.mentions, readMissedMention)
      found.push(...mentions)
      const oldest = mentions.at(-1)?.sequence
      if (page.hasMore !== true || !oldest) break
      if (!isOlder(oldest, before)) throw new CodedError('INVALID_MASK_CURSOR')
      before = oldest
    }
    return found.filter(({ messageId }) => !this.seen.has(messageId))
  }

  /** They are gone from the list at once, also while the host can't be reached. */
  async markRead(messageIds: readonly string[]): Promise<void> {
    for (const id of messageIds) this.seen.add(id)
    this.unsent = [...this.unsent, ...messageIds]
    const isNew = ({ messageId }: MissedMention) => !this.seen.has(messageId)
    this.view.set((view) => ({ ...view, mentions: view.mentions.filter(isNew) }))
    await this.load()
  }

  async act(action: MaskAction): Promise<void> {
    if (this.view.get().saving || !this.isLive()) return
    this.view.set((view) => ({ ...view, saving: true }))
    try {
      const state = readMaskState(await this.host.act(action))
      if (this.isLive()) this.view.set((view) => ({ ...view, state: state ?? view.state, error: false }))
    } catch {
      if (this.isLive()) this.view.set((view) => ({ ...view, error: true }))
    }
    this.view.set((view) => ({ ...view, saving: false }))
  }
}

const isGone = (error: unknown): boolean => [403, 404].includes(Number(asRecord(error)?.status))
