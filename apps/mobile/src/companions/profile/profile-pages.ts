import { CodedError, errorMessage } from '@/lib/coded-error'
import { Generation } from '@/lib/owner-guard'
import { createStore } from '@/lib/store'
import { isRemoteResourcesUnsupported } from '@/resources/remote-resource-client'
import type { RemoteText } from '@/resources/remote-text'
import { type CompanionProfileData, panelOf } from './profile-data'
import { clashingFields, rebaseDraft } from './profile-draft'
import {
  formPanelOf,
  isDraftDirty,
  isReadFailure,
  type ProfileFailure,
  type ProfilePorts,
  type ProfileState,
  withShownPage,
} from './profile-state'

export const isGone = (error: unknown): boolean => errorMessage(error).includes('NOT_FOUND')
const readFailure = (error: unknown): ProfileFailure =>
  isGone(error) ? 'gone' : isRemoteResourcesUnsupported(error) ? 'outdated' : 'load'

/** Reads a companion's pages and keeps what the user writes on them when the computer's copy changes. */
export class ProfilePages {
  readonly state = createStore<ProfileState>({
    ...{ page: 'home', home: null, editor: null, draft: null, conflict: null },
    ...{ isBusy: false, failure: null, toast: null, phase: 'open' },
  })
  readonly ports: ProfilePorts
  private readonly reads = { home: new Generation(), editor: new Generation() }
  private isShown = true
  /** The computer told of a change while something was being saved. */
  hasMissedNews = false

  constructor(ports: ProfilePorts) {
    this.ports = ports
  }

  get now(): ProfileState {
    return this.state.get()
  }
  get isCurrent(): boolean {
    return this.isShown
  }
  change(more: Partial<ProfileState>): void {
    if (this.isShown) this.state.set((state) => ({ ...state, ...more }))
  }
  /** For as long as the sheet is about this companion; what still comes afterwards is not meant for it. */
  attach = (): (() => void) => {
    this.isShown = true
    return () => {
      this.isShown = false
    }
  }
  async whileShown<Result>(work: Promise<Result>): Promise<Result> {
    const result = await work
    if (!this.isShown) throw new CodedError('SUPERSEDED')
    return result
  }

  /** What the computer says now. Rejects when it couldn't be read. */
  refresh = async (): Promise<void> => {
    const { isBusy, page, editor } = this.now
    this.hasMissedNews = isBusy
    if (isBusy) return
    const below = page === 'editor' ? editor : null
    const readBelow = async () => {
      if (below?.data) await this.readAgain('editor', below.id)
      else if (below && !below.isLoading) await this.openEditor(below.id)
    }
    await Promise.all([this.readAgain('home', this.ports.companionId), readBelow()])
  }

  private async readAgain(place: 'home' | 'editor', id: string): Promise<void> {
    const read = this.reads[place].next()
    try {
      this.adopt(place, await read.guard(this.ports.read(id)))
    } catch (error) {
      if (!read.isCurrent()) return
      this.change({ failure: readFailure(error) })
      throw error
    }
  }
  /** Reads that began before a change would bring back what it replaced. */
  dropReads(): void {
    this.reads.home.next()
    this.reads.editor.next()
  }

  /** A newer page takes the place of the one on show, unless both sides have changed the same. */
  adopt(place: 'home' | 'editor', next: CompanionProfileData): void {
    const { page, draft, failure } = this.now
    const isOnShow = (page === 'editor') === (place === 'editor')
    const healed = { failure: isReadFailure(failure) ? null : failure }
    if (!isOnShow) {
      this.change({ ...healed, ...(place === 'home' ? { home: next } : {}) })
      return
    }
    const shown = isDraftDirty(this.now) ? formPanelOf(this.now) : undefined
    const newer = shown && panelOf(next, shown.id)
    if (shown && draft && (!newer?.action || clashingFields(shown, newer, draft).length > 0)) {
      this.change({ ...healed, conflict: next })
      return
    }
    const kept = shown && newer && draft ? rebaseDraft(shown, newer, draft) : null
    this.change({ ...healed, ...withShownPage(this.now, next), draft: kept, conflict: null })
  }

  /** One of the companion's own pages. */
  show(page: string): void {
    this.reads.editor.next()
    this.change({ page, editor: null, draft: null, conflict: null, failure: null, toast: null })
  }

  async openEditor(id: string, title?: RemoteText): Promise<void> {
    if (this.now.isBusy || !this.ports.isOnline()) return
    this.show('editor')
    const read = this.reads.editor.next()
    const empty = { id, title, data: null, openPanel: null }
    this.change({ editor: { ...empty, isLoading: true } })
    try {
      const data = await read.guard(this.ports.read(id))
      this.change({ editor: { id, data, openPanel: onlyForm(data), isLoading: false } })
    } catch (error) {
      if (read.isCurrent()) this.change({ editor: { ...empty, isLoading: false }, failure: readFailure(error) })
    }
  }
}

/** A page that consists of one form opens as that form. */
function onlyForm({ panels }: CompanionProfileData): string | null {
  const [first, second] = panels
  const isAlone = panels.length === 1 || (panels.length === 2 && second?.id === 'remove')
  return isAlone && first?.action?.fields.length ? first.id : null
}
