import { Generation } from '@/lib/owner-guard'
import { createStore } from '@/lib/store'
import type { CompanionProfileData } from '../profile-data'
import { MemoryEntry, type MemoryEntryPorts } from './memory-entry'

interface MemoryState {
  /** What is remembered, as far as the computer lists it. */
  list: CompanionProfileData | null
  query: string
  hasFailed: boolean
  /** The one on show; null while the lists are. */
  entry: MemoryEntry | null
}
interface MemoryPorts extends MemoryEntryPorts {
  readList(query: string): Promise<CompanionProfileData>
}

/** What a companion remembers: lists, and one entry at a time. */
export class CompanionMemory {
  readonly state = createStore<MemoryState>({ list: null, query: '', hasFailed: false, entry: null })
  private readonly ports: MemoryPorts
  private readonly reads = new Generation()

  constructor(ports: MemoryPorts) {
    this.ports = ports
  }
  private change(more: Partial<MemoryState>): void {
    this.state.set((state) => ({ ...state, ...more }))
  }

  search = (query: string): void => this.change({ query })
  /** Rejects when the lists couldn't be read. */
  refresh = async (): Promise<void> => {
    const read = this.reads.next()
    void this.state.get().entry?.load()
    try {
      const list = await read.guard(this.ports.readList(this.state.get().query))
      this.change({ list, hasFailed: false })
    } catch (error) {
      if (!read.isCurrent()) return
      this.change({ hasFailed: true })
      throw error
    }
  }

  open = (resourceId: string): void => {
    const entry = new MemoryEntry(resourceId, this.ports, () => {
      if (this.state.get().entry === entry) this.showLists()
    })
    this.change({ entry })
    void entry.load()
  }
  private showLists(): void {
    this.change({ entry: null })
    void this.refresh().catch(() => undefined)
  }

  /** Whether the sheet may close. */
  flush = async (): Promise<boolean> => (await this.state.get().entry?.settle()) ?? true

  /** False when there is nothing of its own to go back from. */
  back = async (): Promise<boolean> => {
    const { entry } = this.state.get()
    if (!entry) return false
    if (await entry.settle()) this.showLists()
    return true
  }
}
