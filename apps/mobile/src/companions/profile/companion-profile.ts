import type { RemoteText } from '@/resources/remote-text'
import { readCompanionModelChain, withRouteAt } from '../models/model-chain'
import type { CompanionModelRoute } from '../models/model-routes'
import { pageAbove, settingsPageId } from './editor-path'
import { type CompanionProfilePanel, type FormValues, panelOf } from './profile-data'
import { isDestructive, rebaseDraft } from './profile-draft'
import { ProfilePages } from './profile-pages'
import { ProfileSaving } from './profile-saving'
import { formPanelOf, isDraftDirty, isReadFailure, type ProfilePorts, withShownPage } from './profile-state'

/** Pages that are opened by a name of their own. */
const EDITORS: Readonly<Record<string, string>> = {
  avatar: 'avatar',
  connections: 'connections',
  personalSkills: 'skills',
}

/**
 * A companion's pages, as its computer describes them. Leaving one saves what was changed there; what can't be saved
 * is discarded only when the user says so.
 */
export class CompanionProfile {
  private readonly ports: ProfilePorts
  private readonly pages: ProfilePages
  private readonly saving: ProfileSaving
  private position = 0
  private end = { isDeleted: false, taskId: null as string | null }

  constructor(ports: ProfilePorts) {
    this.ports = ports
    this.pages = new ProfilePages(ports)
    this.saving = new ProfileSaving(this.pages, () => {
      this.end.isDeleted = true
      if (this.pages.isCurrent) ports.close()
      else this.tellEnd()
    })
  }

  get state() {
    return this.pages.state
  }
  /** For as long as the sheet is about this companion. */
  attach = (): (() => void) => {
    const detach = this.pages.attach()
    return () => {
      detach()
      // Nobody will say any more that the sheet has closed. Its screen is just being taken apart: it can't be left now.
      if (this.end.isDeleted) setTimeout(() => this.tellEnd())
    }
  }
  get refresh() {
    return this.pages.refresh
  }
  canRun = (panel: CompanionProfilePanel): boolean => this.saving.canRun(panel)
  submit = (panel: CompanionProfilePanel): Promise<boolean> => this.saving.submit(panel)

  edit = (draft: FormValues): void => {
    if (!this.pages.now.isBusy) this.pages.change({ draft, failure: null, toast: null })
  }
  editModels = (draft: FormValues): void => {
    this.saving.isChainChosen = true
    this.edit(draft)
  }

  open = (page: string): Promise<void> => {
    const part = EDITORS[page]
    return part
      ? this.openEditor(settingsPageId(this.ports.companionId, part))
      : this.settleDraft(() => this.show(page))
  }
  openEditor = (id: string, title?: RemoteText): Promise<void> =>
    this.settleDraft(() => this.pages.openEditor(id, title))
  /** The form of a panel that stands in a list. */
  openPanel = (openPanel: string): void => {
    const { editor, isBusy } = this.pages.now
    if (editor && !isBusy) this.pages.change({ editor: { ...editor, openPanel }, draft: null, toast: null })
  }
  /** Another task, which shows once the sheet has gone. */
  openTask = (taskId: string): Promise<void> =>
    this.settleDraft(() => {
      this.end.taskId = taskId
      this.ports.close()
    })

  /** Back by a page, or out of the sheet. */
  leave = async (close: boolean): Promise<void> => {
    const { isBusy, page, editor } = this.pages.now
    if (isBusy) return
    if (page !== 'memoryEntries')
      return this.settleDraft(() => {
        // A new thing that was saved on the way has led back to its list already.
        const hasMoved = this.pages.now.editor?.id !== editor?.id
        return close || !hasMoved ? this.leavePage(close) : undefined
      })
    const { memory } = this.ports
    if (!close) {
      if (!(await memory.back())) this.show('memory')
    } else if (await memory.flush()) this.ports.close()
  }

  private show(page: string): void {
    this.saving.isChainChosen = false
    this.pages.show(page)
  }

  private leavePage(close: boolean): unknown {
    const { page, editor } = this.pages.now
    if (close) return this.ports.close()
    if (page !== 'editor' || !editor) return this.show('home')
    const forms = editor.data?.panels.filter(({ id, action }) => action && id !== 'remove') ?? []
    if (editor.openPanel && forms.length > 1)
      return this.pages.change({ editor: { ...editor, openPanel: null }, draft: null, failure: null })
    const above = pageAbove(editor.id)
    return 'editor' in above ? this.pages.openEditor(above.editor) : this.show(above.page)
  }

  /** Goes on once nothing is left that isn't saved. */
  private async settleDraft(next: () => unknown): Promise<void> {
    const { now } = this.pages
    if (now.isBusy) return
    const panel = isDraftDirty(now) ? formPanelOf(now) : undefined
    // Leaving saves: what deletes something must not count as a draft.
    if (panel && !isDestructive(panel)) {
      // What could not be saved a moment ago, and wasn't changed since, must not hold the user here.
      if (this.canRun(panel) && (!now.failure || isReadFailure(now.failure))) {
        if (!(await this.submit(panel))) return
      } else {
        if (!(await this.ports.mayDiscard()) || this.pages.now.isBusy) return
        this.takeNewer()
      }
    }
    if (this.pages.isCurrent) await next()
  }

  /** Both sides have changed the same: what was written here goes to the computer. */
  keepMine = async (): Promise<void> => {
    const { now } = this.pages
    const shown = formPanelOf(now)
    const newer = shown && panelOf(now.conflict, shown.id)
    if (!shown || !now.conflict || !now.draft || !newer?.action || now.isBusy) return
    const draft = rebaseDraft(shown, newer, now.draft)
    this.pages.change({ ...withShownPage(now, now.conflict), draft, conflict: null })
    await this.submit(newer)
  }
  /** What was written here goes. */
  takeNewer = (): void => {
    const { now } = this.pages
    if (now.isBusy) return
    this.saving.isChainChosen = false
    const newer = now.conflict && withShownPage(now, now.conflict)
    this.pages.change({ ...newer, draft: null, conflict: null, failure: null })
  }

  /** The sheet makes room for the choice of a model. */
  pickModel = (position: number): void => {
    this.position = position
    this.pages.change({ phase: 'closing-profile' })
  }
  /** The model that is to be replaced; missing for a new one. */
  pickedRoute = (): CompanionModelRoute | undefined =>
    readCompanionModelChain(this.shownValues().modelChain)[this.position]
  chooseModel = (route: CompanionModelRoute): void => {
    this.editModels(withRouteAt(this.shownValues(), this.position, route))
    this.closePicker()
  }
  closePicker = (): void => this.pages.change({ phase: 'open' })
  private shownValues = (): FormValues => this.pages.now.draft ?? formPanelOf(this.pages.now)?.values ?? {}

  afterClosed = (): void => {
    const { phase } = this.pages.now
    if (phase === 'closing-profile') this.pages.change({ phase: 'picker' })
    if (phase === 'open') this.tellEnd()
  }
  private tellEnd(): void {
    const { end } = this
    this.end = { isDeleted: false, taskId: null }
    this.ports.onClosed(end)
  }
}
