import type {
  CompanionImportEntry,
  CompanionImportPreview,
  CompanionImportReceipt,
  CompanionImportSource,
  CompanionImportSubmission,
} from 'tamber-shared/companion-import'
import { type Clock, sleep, systemClock } from '@/lib/clock'
import { errorMessage } from '@/lib/coded-error'
import { createStore } from '@/lib/store'
import { randomUuid } from '@/platform/device/crypto'
import type { KeptRequest } from '../kept-request'
import type { CompanionImportApi, PreviewOrigin } from './import-client'
import { companionImportErrorCode } from './import-codes'
import { compactCompanionImportSelection, toggleCompanionImportEntries } from './import-selection'
import { fitsIntoRequests } from './import-submission'
import type { PreparedImport } from './kept-import'

const POLL_MS = 1_000
/** After these the same request can't succeed any more. */
const LASTING = [
  ...['INVALID_SELECTION', 'PROFILE_TEXT_TOO_LARGE', 'IMPORT_NAME_EXISTS', 'SOURCE_SNAPSHOT_TOO_LARGE'],
  ...['SOURCE_TOO_MANY_FILES', 'SOURCE_FILE_TOO_LARGE', 'SOURCE_ITEM_TOO_LARGE', 'SOURCE_LINK_OUTSIDE_FOLDER'],
  ...['SOURCE_LINK_CYCLE', 'SOURCE_NOT_REGULAR_FILE', 'SOURCE_CHANGED'],
]
/** The other product is not what it was when it was looked at. */
const OUTDATED = ['PREVIEW_EXPIRED', 'SELECTION_CHANGED']

export interface CompanionImportState {
  /** Null until the computer has said what there is. */
  sources: readonly CompanionImportSource[] | null
  preview: CompanionImportPreview | null
  name: string
  avatar: string
  selected: readonly string[]
  takeover: boolean
  /** The import that has gone out. Without a receipt its computer has not told of it; "unheard": it knows of none. */
  job: {
    name: string
    receipt: CompanionImportReceipt | 'unheard' | null
    /** By which the computer's findings get their names. */
    entries?: readonly CompanionImportEntry[]
  } | null
  failure: { code: string; cause: unknown } | null
  isBusy: boolean
}

export interface CompanionImportPorts {
  api: CompanionImportApi
  previews: Map<string, PreviewOrigin>
  kept: KeptRequest<PreparedImport>
  isOnline(): boolean
  locale: string
  /** For a companion that brings no picture. */
  portrait: string
  clock?: Clock
}

/** Brings a companion of another product along: once, whatever happens to the phone and the line meanwhile. */
export class CompanionImport {
  readonly state = createStore<CompanionImportState>({
    ...{ sources: null, preview: null, name: '', avatar: '', selected: [], takeover: false },
    ...{ job: null, failure: null, isBusy: false },
  })
  private readonly ports: CompanionImportPorts
  private prepared: PreparedImport | null = null
  private isShown = false
  private isRunning = false

  constructor(ports: CompanionImportPorts) {
    this.ports = ports
  }

  /** How an import stands that has gone out comes before anything else. */
  async show(): Promise<void> {
    this.isShown = true
    const { kept, previews } = this.ports
    this.prepared ??= await kept.read().catch(() => null)
    const { prepared } = this
    if (!prepared) {
      if (!this.state.get().sources) await this.attempt(this.readSources)
      return
    }
    const { submission, origin } = prepared
    previews.set(submission.previewId, origin)
    this.change({ job: this.state.get().job ?? { name: submission.name, receipt: null } })
    await this.attempt(async () => {
      const receipt = await this.ports.api.status(submission.requestId)
      if (receipt) await this.follow(submission, receipt)
      // It never arrived. Where the selection still stands, the user goes on from there.
      else this.change({ job: this.state.get().preview ? null : { name: submission.name, receipt: 'unheard' } })
    })
  }
  hide(): void {
    this.isShown = false
  }

  choose = (sourceId: string): Promise<void> =>
    this.attempt(async () => {
      const preview = await this.ports.api.preview(sourceId)
      this.change({
        preview,
        name: preview.name,
        avatar: preview.avatarImageBase64 || this.ports.portrait,
        selected: preview.entries.filter(({ selected }) => selected).map(({ id }) => id),
      })
    })
  /** Back to the products that there are. */
  leavePreview(): void {
    if (!this.isRunning) this.change({ preview: null, failure: null })
  }

  change(more: Partial<CompanionImportState>): void {
    if (this.isShown) this.state.set((state) => ({ ...state, ...more }))
  }
  toggle(entryIds: readonly string[], isOn: boolean): void {
    const { preview, selected } = this.state.get()
    if (preview) this.change({ selected: toggleCompanionImportEntries(preview.entries, selected, entryIds, isOn) })
  }

  start = (): Promise<void> =>
    this.attempt(async () => {
      const wanted = this.wanted()
      if (!wanted) return
      const { api } = this.ports
      const before = this.prepared
      if (before && !isSameImport(before.submission, wanted.submission)) {
        // Nobody has heard what became of the last one: it may well be under way.
        const receipt = await api.status(before.submission.requestId)
        if (receipt && receipt.status !== 'needs-attention') return this.follow(before.submission, receipt)
        await this.forget()
      }
      await this.send(this.prepared ?? wanted)
    })

  /** The same import once more. */
  retry = (): Promise<void> =>
    this.attempt(async () => {
      if (this.prepared) await this.send(this.prepared)
    })

  /** The user has seen how it ended, or gives up one that never began. */
  async dismissJob(): Promise<void> {
    if (this.isRunning) return
    await this.forget()
    this.change({ job: null, preview: null, failure: null })
    if (!this.state.get().sources) await this.attempt(this.readSources)
  }

  private readSources = async (): Promise<void> => this.change({ sources: await this.ports.api.sources() })

  /** What the sheet says now, as a request; null while something is missing. */
  private wanted(): PreparedImport | null {
    const { preview, name, avatar, selected, takeover } = this.state.get()
    const origin = preview && this.ports.previews.get(preview.id)
    if (!preview || !origin || !name.trim() || !avatar) return null
    const submission: CompanionImportSubmission = {
      ...{ requestId: randomUuid(), previewId: preview.id, name: name.trim(), avatarImageBase64: avatar },
      ...compactCompanionImportSelection(preview, selected),
      ...{ takeover, deferSetup: true },
    }
    if (!fitsIntoRequests(submission, origin, this.ports.locale)) throw new Error('INVALID_SELECTION')
    return { submission, origin }
  }

  private async send(prepared: PreparedImport): Promise<void> {
    const { api, kept } = this.ports
    const { submission } = prepared
    await kept.keep(prepared)
    this.prepared = prepared
    const known = await api.status(submission.requestId)
    const isOver = !known || known.status === 'needs-attention'
    await this.follow(submission, isOver ? await api.start(submission) : known)
  }

  private async follow(submission: CompanionImportSubmission, first: CompanionImportReceipt): Promise<void> {
    const { requestId, name } = submission
    let receipt = first
    while (this.isShown && receipt.status === 'running') {
      this.change({ job: { name, receipt } })
      await sleep(POLL_MS, this.ports.clock ?? systemClock)
      if (!this.isShown) return
      const next = await this.ports.api.status(requestId)
      if (!next) throw new Error('IMPORT_RECEIPT_MISSING')
      receipt = next
    }
    if (!this.isShown) return
    const entries = receipt.checks.some(({ code }) => code) ? await this.entriesOf(submission) : []
    this.change({ job: { name, receipt, entries } })
    if (receipt.status === 'complete') await this.forget()
  }

  private async entriesOf({ previewId }: CompanionImportSubmission): Promise<readonly CompanionImportEntry[]> {
    const { preview } = this.state.get()
    if (preview?.id === previewId) return preview.entries
    const { api, previews } = this.ports
    const again = await api.preview(previews.get(previewId)?.sourceId ?? '').catch(() => null)
    return again?.entries ?? []
  }

  private async forget(): Promise<void> {
    this.prepared = null
    // One that stays is asked after once more, no worse.
    await this.ports.kept.forget().catch(() => undefined)
  }

  /** One thing at a time; a press meanwhile does nothing. */
  private async attempt(run: () => Promise<void>): Promise<void> {
    if (this.isRunning || !this.ports.isOnline()) return
    this.isRunning = true
    this.change({ isBusy: true, failure: null })
    try {
      await run()
    } catch (error) {
      await this.settle(error)
    } finally {
      this.isRunning = false
      // Also while the sheet is closed, or it would open locked.
      this.state.set((state) => ({ ...state, isBusy: false }))
    }
  }

  private async settle(cause: unknown): Promise<void> {
    const says = (codes: readonly string[]) => codes.some((code) => errorMessage(cause).includes(code))
    const isOutdated = says(OUTDATED)
    if (isOutdated || says(LASTING)) {
      await this.forget()
      this.change({ job: null, ...(isOutdated && { preview: null }) })
      if (!this.state.get().preview) await this.readSources().catch(() => undefined)
    }
    this.change({ failure: { code: companionImportErrorCode(cause) ?? 'IMPORT_ITEM_FAILED', cause } })
  }
}

const isSameImport = (a: CompanionImportSubmission, b: CompanionImportSubmission): boolean =>
  JSON.stringify({ ...a, requestId: '' }) === JSON.stringify({ ...b, requestId: '' })
