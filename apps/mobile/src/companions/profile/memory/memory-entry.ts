import { errorMessage } from '@/lib/coded-error'
import { Generation } from '@/lib/owner-guard'
import { asRecord } from '@/lib/read-record'
import { createStore } from '@/lib/store'
import { toastOf } from '@/resources/action-effects'
import type { RemoteText } from '@/resources/remote-text'
import type { CompanionProfileData } from '../profile-data'
import {
  type CompanionMemoryDetail,
  isSameMemory,
  type MemoryText,
  memoryDetail,
  normalMemoryText,
} from './memory-entries'

export interface MemoryEntryState {
  detail: CompanionMemoryDetail | null
  /** Null while nothing was changed. */
  draft: MemoryText | null
  saveState: 'saving' | 'saved' | 'error' | 'tooLong' | 'conflict' | null
  /** What the computer has instead of what was changed here. */
  theirs: CompanionMemoryDetail | null
  isBusy: boolean
  isMissing: boolean
  hasDetailFailed: boolean
  hasDeleteFailed: boolean
  /** It was changed on the computer since the user decided to delete it. */
  hasChanged: boolean
  toast: RemoteText | null
}

export interface MemoryEntryPorts {
  language(): string
  readEntry(resourceId: string): Promise<CompanionProfileData>
  /** Resolves to the computer's answer as it came. */
  run(entry: CompanionMemoryDetail, actionId: string, input: object): Promise<unknown>
  fits(entry: CompanionMemoryDetail, actionId: string, input: object): boolean
  isOnline(): boolean
  mayDiscard(): Promise<boolean>
}

const isNotFound = (error: unknown) => errorMessage(error).includes('NOT_FOUND')

/**
 * One thing that a companion remembers. It is read again before anything is written, so that nothing that was changed
 * on the computer meanwhile is lost; after a lost answer the computer's copy tells what became of the change.
 */
export class MemoryEntry {
  readonly state = createStore<MemoryEntryState>({
    ...{ detail: null, draft: null, saveState: null, theirs: null, toast: null },
    ...{ isBusy: false, isMissing: false, hasDetailFailed: false, hasDeleteFailed: false, hasChanged: false },
  })
  readonly resourceId: string
  private readonly ports: MemoryEntryPorts
  private readonly onDeleted: () => void
  private lastSaved: MemoryText | null = null
  /** Whoever leaves meanwhile waits for it. */
  private writing: Promise<boolean> | null = null
  /** A read that began before a change would bring back what it replaced. */
  private readonly loads = new Generation()

  constructor(resourceId: string, ports: MemoryEntryPorts, onDeleted: () => void) {
    this.resourceId = resourceId
    this.ports = ports
    this.onDeleted = onDeleted
  }

  private get now(): MemoryEntryState {
    return this.state.get()
  }
  private change(more: Partial<MemoryEntryState>): void {
    this.state.set((state) => ({ ...state, ...more }))
  }
  private read = async (): Promise<CompanionMemoryDetail> =>
    memoryDetail(await this.ports.readEntry(this.resourceId), this.ports.language())

  load = async (): Promise<void> => {
    if (this.now.isBusy) return
    const load = this.loads.next()
    this.change({ hasDetailFailed: false })
    try {
      const detail = await load.guard(this.read())
      // What is being written stays; saving reads for itself.
      if (!this.now.draft) this.change({ detail, isMissing: false })
    } catch (error) {
      if (load.isCurrent()) this.change(isNotFound(error) ? { isMissing: true } : { hasDetailFailed: true })
    }
  }

  edit = (change: Partial<MemoryText>): void => {
    const { detail, draft, isBusy, saveState } = this.now
    if (!detail || isBusy) return
    const { title, body } = draft ?? detail
    // Who hasn't chosen yet between two texts goes on with their own.
    this.change({ draft: { title, body, ...change }, saveState: saveState === 'conflict' ? saveState : null })
  }
  isDirty = ({ detail, draft } = this.now): boolean => Boolean(detail && draft && !isSameMemory(draft, detail))
  canSave = ({ draft, isBusy, isMissing, saveState } = this.now): boolean =>
    !isBusy && !isMissing && saveState !== 'conflict' && draft?.title.trim() !== '' && this.ports.isOnline()

  /** True once nothing is left to save. */
  save = async (): Promise<boolean> => {
    if (this.now.isBusy) return false
    this.writing = this.saveDraft()
    return this.writing
  }
  private async saveDraft(): Promise<boolean> {
    const { detail, draft } = this.now
    if (!detail || !draft || !this.isDirty()) return true
    if (!this.canSave()) return false
    this.loads.next()
    this.change({ isBusy: true, saveState: 'saving', toast: null })
    const wanted = normalMemoryText(draft)
    let base = detail
    try {
      const fresh = await this.read()
      const isOurs = [detail, this.lastSaved].some((known) => known && isSameMemory(fresh, known))
      if (fresh.revision !== detail.revision && !isOurs) return this.meet(fresh, wanted)
      base = fresh
      this.change({ detail: fresh })
      return await this.write(fresh, wanted)
    } catch (error) {
      return isNotFound(error) ? this.miss() : await this.settleSave(base, wanted)
    } finally {
      this.change({ isBusy: false })
    }
  }

  private async write(fresh: CompanionMemoryDetail, wanted: MemoryText): Promise<boolean> {
    const action = fresh.form?.action
    if (!action || action.disabled) return this.fail('error')
    const own = normalMemoryText(fresh)
    const input = {
      ...(wanted.title !== own.title && { title: wanted.title }),
      ...(wanted.body !== own.body && { body: wanted.body }),
    }
    if (!this.ports.fits(fresh, action.id, input)) return this.fail('tooLong')
    if (Object.keys(input).length === 0) return this.adopt(fresh)
    this.hear(await this.ports.run(fresh, action.id, input))
    this.lastSaved = wanted
    return this.adopt(await this.read().catch(() => ({ ...fresh, ...wanted })))
  }

  private async settleSave(base: CompanionMemoryDetail, wanted: MemoryText): Promise<boolean> {
    try {
      const found = await this.read()
      return found.revision === base.revision ? this.fail('error') : this.meet(found, wanted)
    } catch (error) {
      return isNotFound(error) ? this.miss() : this.fail('error')
    }
  }

  private adopt(detail: CompanionMemoryDetail): true {
    this.change({ detail, draft: null, theirs: null, saveState: 'saved' })
    return true
  }
  private fail(saveState: 'error' | 'tooLong'): false {
    this.change({ saveState })
    return false
  }
  private miss(): false {
    this.change({ isMissing: true, saveState: null })
    return false
  }
  /** The computer's copy is another one: it is what was to be written, or the user chooses between both texts. */
  private meet(theirs: CompanionMemoryDetail, mine: MemoryText): boolean {
    if (isSameMemory(theirs, mine)) {
      this.lastSaved = mine
      return this.adopt(theirs)
    }
    this.change({ theirs, saveState: 'conflict' })
    return false
  }
  keepMine = async (): Promise<void> => {
    const { theirs, isBusy } = this.now
    if (!theirs || isBusy) return
    this.change({ detail: theirs, theirs: null, saveState: null })
    await this.save()
  }
  takeTheirs = (): void => {
    const { theirs, isBusy } = this.now
    if (theirs && !isBusy) this.change({ detail: theirs, theirs: null, draft: null, saveState: null })
  }

  /** Deletes it as the user has seen it, not as somebody has changed it since. */
  remove = async (): Promise<void> => {
    const { detail, isBusy } = this.now
    if (!detail || isBusy || !this.ports.isOnline()) return
    this.loads.next()
    this.change({ isBusy: true, hasDeleteFailed: false, hasChanged: false, toast: null })
    const isOther = (found: CompanionMemoryDetail) => {
      if (found.revision === detail.revision) return false
      this.lastSaved = null
      this.change({ detail: found, hasChanged: true })
      return true
    }
    try {
      const fresh = await this.read()
      if (isOther(fresh)) return
      const action = fresh.remove?.action
      if (!action || action.disabled) return this.change({ hasDeleteFailed: true })
      this.hear(await this.ports.run(fresh, action.id, {}))
      this.onDeleted()
    } catch (error) {
      const after = isNotFound(error) ? error : await this.read().catch((failure: unknown) => failure)
      if (isNotFound(after)) this.onDeleted()
      else if (after instanceof Error || !isOther(after as CompanionMemoryDetail))
        this.change({ hasDeleteFailed: true })
    } finally {
      this.change({ isBusy: false })
    }
  }

  private hear(reply: unknown): void {
    const toast = toastOf(asRecord(reply)?.effects)
    if (toast) this.change({ toast })
  }

  /** Whether the user may leave it: saved, or discarded by their own word. */
  settle = async (): Promise<boolean> => {
    if (this.now.isBusy) await this.writing
    const { isBusy, saveState } = this.now
    if (isBusy) return false
    if (!this.isDirty()) return true
    // What could not be saved a moment ago, and wasn't changed since, must not hold the user here.
    if (this.canSave() && saveState === null) return this.save()
    return this.ports.mayDiscard()
  }
}
