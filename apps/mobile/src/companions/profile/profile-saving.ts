import { errorMessage } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import { toastOf } from '@/resources/action-effects'
import { isNewSkill, parentPageId } from './editor-path'
import { type CompanionProfileData, type CompanionProfilePanel, type FormValues, panelOf } from './profile-data'
import { holds, inputOf, isDestructive, isIncomplete } from './profile-draft'
import { isGone, type ProfilePages } from './profile-pages'
import { type ProfileFailure, withShownPage } from './profile-state'

/** Runs what stands on a companion's pages, one thing at a time. */
export class ProfileSaving {
  private readonly pages: ProfilePages
  private readonly onDeleted: () => void
  /** The chain of models was chosen here: it goes along also where it reads as before. */
  isChainChosen = false

  constructor(pages: ProfilePages, onDeleted: () => void) {
    this.pages = pages
    this.onDeleted = onDeleted
  }

  canRun(panel: CompanionProfilePanel): boolean {
    const { isBusy, conflict, draft } = this.pages.now
    if (!panel.action || panel.action.disabled || isBusy || conflict) return false
    return !isIncomplete(panel, draft ?? panel.values) && this.pages.ports.isOnline()
  }

  /** True once the computer has done it. */
  async submit(panel: CompanionProfilePanel, isConfirmed = false): Promise<boolean> {
    const { pages } = this
    const { ports } = pages
    const { action } = panel
    if (!action || !this.canRun(panel)) return false
    const isAsked = action.confirmation !== undefined || (isDestructive(panel) && action.fields.length === 0)
    if (isAsked && !isConfirmed) return (await ports.confirm(action)) && this.submit(panel, true)

    const { page, editor } = pages.now
    const pageId = page === 'editor' && editor ? editor.id : ports.companionId
    let input = {}
    let isOutdated = false
    pages.dropReads()
    pages.change({ isBusy: true, failure: null, toast: null })
    try {
      const own = action.fields.length === 0 || isDestructive(panel) ? panel : await this.readFirst(panel, pageId)
      if (!own) return false
      input = inputOf(own, pages.now.draft ?? own.values, this.isChainChosen && own.id === 'models')
      if (!ports.fits(pageId, action.id, input)) {
        pages.change({ failure: 'tooLong' })
        return false
      }
      // The computer may have what was written here already.
      if (action.fields.length === 0 || Object.keys(input).length > 0) {
        const running = ports.run(pageId, action.id, input)
        // The companion's own screen may go before its computer has answered.
        this.hear(await (panel.id === 'delete' ? running : pages.whileShown(running)))
      }
      await this.moveOn(panel, pageId)
      return pages.isCurrent
    } catch (error) {
      if (!pages.isCurrent) return false
      if (await this.isDoneAnyway(panel, pageId, input)) {
        await this.moveOn(panel, pageId)
        return pages.isCurrent
      }
      const failure = failureOf(panel, errorMessage(error))
      isOutdated = failure === null
      if (failure) pages.change({ failure })
      return false
    } finally {
      pages.change({ isBusy: false })
      if (isOutdated || (pages.hasMissedNews && panel.id !== 'delete')) void pages.refresh().catch(() => undefined)
    }
  }

  /** The panel as it is now; null when somebody has changed there what was changed here. */
  private async readFirst(panel: CompanionProfilePanel, pageId: string): Promise<CompanionProfilePanel | null> {
    const data = await this.pages.whileShown(this.pages.ports.read(pageId))
    this.pages.adopt(this.pages.now.page === 'editor' ? 'editor' : 'home', data)
    return this.pages.now.conflict ? null : (panelOf(data, panel.id) ?? null)
  }

  private hear(reply: unknown): void {
    const effects = asRecord(reply)?.effects
    if (!Array.isArray(effects)) throw new Error('The computer did not say what it did')
    const toast = toastOf(effects)
    if (toast) this.pages.change({ toast })
  }

  /** An answer gets lost more easily than a request: the computer's copy tells. */
  private async isDoneAnyway({ id }: CompanionProfilePanel, pageId: string, input: FormValues): Promise<boolean> {
    const { ports } = this.pages
    const isDeletion = id === 'delete' || id === 'remove'
    if (!ports.isOnline()) return false
    try {
      const data = await this.pages.whileShown(ports.read(pageId))
      return !isDeletion && Object.keys(input).length > 0 && holds(panelOf(data, id), input)
    } catch (error) {
      return isDeletion && isGone(error)
    }
  }

  private async moveOn(panel: CompanionProfilePanel, pageId: string): Promise<void> {
    const { pages } = this
    const { ports, now } = pages
    this.isChainChosen = false
    if (panel.id === 'delete') {
      pages.change({ draft: null })
      return this.onDeleted()
    }
    const shown = now.page === 'editor' ? now.editor?.data : now.home
    // Until the computer has told how it is now, the page shows what it was told.
    const told = shown && now.draft && withShownPage(now, withValues(shown, panel.id, now.draft))
    pages.change({ ...told, draft: null, conflict: null })
    try {
      if (now.page === 'editor') {
        const id = panel.id === 'remove' || isNewSkill(pageId) ? parentPageId(pageId) : pageId
        const data = await pages.whileShown(ports.read(id))
        const isStillOpen = now.editor?.openPanel === panel.id && panelOf(data, panel.id)?.action !== undefined
        pages.change({ editor: { id, data, openPanel: isStillOpen ? panel.id : null, isLoading: false } })
      }
      const home = await pages.whileShown(ports.read(ports.companionId))
      const { toast } = pages.now
      // What was asked once is gone when it was answered.
      if (now.page === panel.id && !panelOf(home, panel.id)) pages.show('home')
      pages.change({ home, toast })
    } catch {
      pages.change({ failure: 'load' })
    }
  }
}

/** Null when the page has changed since it was read. */
function failureOf({ id, action }: CompanionProfilePanel, message: string): ProfileFailure | null {
  const isNamed = action?.fields.some((field) => field.id === 'confirmName')
  if (id === 'delete') return isNamed && message.includes('INVALID_PARAMS') ? 'wrongName' : 'delete'
  if (message.includes('PRECONDITION_FAILED')) return null
  return message.includes('ALREADY_EXISTS') ? 'nameTaken' : 'save'
}

const withValues = (data: CompanionProfileData, panelId: string, values: FormValues): CompanionProfileData => ({
  ...data,
  panels: data.panels.map((panel) => (panel.id === panelId ? { ...panel, values } : panel)),
})
