import type { RemoteResourceRef } from 'tamber-shared/remote-resource-requests'
import { errorMessage } from '@/lib/coded-error'
import { Generation } from '@/lib/owner-guard'
import { asRecord } from '@/lib/read-record'
import { createStore } from '@/lib/store'
import { randomUuid } from '@/platform/device/crypto'
import { resourcesLedTo } from '@/resources/action-effects'
import { isRemoteResourcesUnsupported } from '@/resources/remote-resource-client'
import type { KeptRequest } from '../kept-request'
import type { CompanionProfileData, CompanionProfilePanel, FormValues } from '../profile/profile-data'
import { isIncomplete } from '../profile/profile-draft'
import type { KeptCreation } from './kept-creation'

const DEFINITE = ['ALREADY_EXISTS', 'INVALID_PARAMS']
const NO_CHAIN = '[]'
const NO_FAILURE = { hasFailed: false, isNameTaken: false, isOutcomeUnknown: false, isTooLong: false }

export interface CompanionCreationState {
  /** Null until the computer has said what it wants to know. */
  data: CompanionProfileData | null
  values: FormValues
  isLoading: boolean
  isBusy: boolean
  hasFailed: boolean
  isNameTaken: boolean
  /** Nobody knows whether the companion exists. */
  isOutcomeUnknown: boolean
  isTooLong: boolean
  /** The computer doesn't know what a new companion is. */
  isOutdated: boolean
}

export interface CompanionCreationPorts {
  load(): Promise<CompanionProfileData>
  /** Runs the action; resolves to the computer's answer as it came. */
  run(actionId: string, input: object): Promise<unknown>
  /** Whether the computer takes a request of this size. */
  fits(actionId: string, input: object): boolean
  isOnline(): boolean
  kept: KeptRequest<KeptCreation>
}

/** Makes a companion on a computer: once, also when the answer is lost or the app is killed before it comes. */
export class CompanionCreation {
  readonly state = createStore<CompanionCreationState>({
    ...{ data: null, values: {}, isLoading: false, isBusy: false },
    ...{ ...NO_FAILURE, isOutdated: false },
  })
  private readonly ports: CompanionCreationPorts
  private readonly reads = new Generation()
  /** The request whose end is not known. */
  private open: KeptCreation | null = null
  private isBusy = false
  /** The user has arranged models of their own. */
  private hasOwnModels = false

  constructor(ports: CompanionCreationPorts) {
    this.ports = ports
  }

  /** What was asked for before the app ended comes back, with its request. */
  async restore(): Promise<void> {
    const kept = await this.ports.kept.read().catch(() => null)
    if (!kept || this.open || this.isBusy) return
    this.open = kept
    this.change({ values: { ...this.state.get().values, ...kept.values }, hasFailed: true, isOutcomeUnknown: true })
  }

  reload = async (keepFailure = false): Promise<void> => {
    const read = this.reads.next()
    this.change({ isLoading: true, ...(!keepFailure && !this.open && { hasFailed: false }) })
    try {
      const data = await read.guard(this.ports.load())
      this.change({ data, values: this.withDefaults(data) })
    } catch (error) {
      if (read.isCurrent()) this.change({ hasFailed: true, isOutdated: isRemoteResourcesUnsupported(error) })
    }
    if (read.isCurrent()) this.change({ isLoading: false })
  }

  /** What was said of the last attempt does not hold for another request. */
  edit = (values: FormValues): void => {
    if (!this.isBusy) this.change({ values, ...NO_FAILURE })
  }

  editModels = (values: FormValues): void => {
    this.hasOwnModels ||= values.modelChain !== this.state.get().values.modelChain
    this.edit(values)
  }

  /** What went out is kept, whatever the sheet does. */
  isDirty(): boolean {
    const { values } = this.state.get()
    const own = this.open?.values ?? this.panel()?.values ?? {}
    const isSame = ([id, value]: [string, unknown]) => id === 'modelChain' || (own[id] ?? '') === value
    return this.hasOwnModels || !Object.entries(values).every(isSame)
  }
  /** What was entered goes, down to a request whose end nobody knows. */
  discard(): void {
    this.hasOwnModels = false
    this.change({ values: this.open?.values ?? {}, isTooLong: false, ...(!this.open && { hasFailed: false }) })
  }
  /** Whether something is missing that the computer needs. */
  isBlocked(): boolean {
    const panel = this.panel()
    return !panel?.action || panel.action.disabled || isIncomplete(panel, this.state.get().values)
  }

  /** Resolves to the new companion; null when there is none that anybody knows of. */
  async submit(): Promise<RemoteResourceRef | null> {
    const action = this.panel()?.action
    if (!action || this.isBusy || this.isBlocked() || !this.ports.isOnline()) return null
    const { values } = this.state.get()
    const input = this.input(values)
    // Somebody else is wanted than the one whose making was never confirmed.
    const isSame = this.open && JSON.stringify(this.input(this.open.values)) === JSON.stringify(input)
    const request = { requestId: isSame && this.open ? this.open.requestId : randomUuid(), values }
    const sent = { ...input, requestId: request.requestId }
    if (!this.ports.fits(action.id, sent)) {
      this.change({ isTooLong: true })
      return null
    }
    this.isBusy = true
    this.change({ isBusy: true, ...NO_FAILURE })
    const read = this.reads.capture()
    try {
      await this.ports.kept.keep(request)
      this.open = request
      const reply = await read.guard(this.ports.run(action.id, sent))
      const [created] = resourcesLedTo(asRecord(reply)?.effects)
      if (!created) throw new Error('Creation receipt missing')
      await this.forget()
      this.discard()
      return created
    } catch (error) {
      if (read.isCurrent()) await this.settle(error)
      return null
    } finally {
      this.isBusy = false
      this.change({ isBusy: false })
    }
  }

  private async settle(error: unknown): Promise<void> {
    const message = errorMessage(error)
    const isDefinite = DEFINITE.some((code) => message.includes(code))
    if (isDefinite) await this.forget()
    const isNameTaken = message.includes('ALREADY_EXISTS')
    // What could not be kept on the disk never went out.
    this.change({ hasFailed: true, isNameTaken, isOutcomeUnknown: this.open !== null })
    void this.reload(true)
  }

  private async forget(): Promise<void> {
    this.open = null
    // One that stays is only sent again as it was, and makes nobody new.
    await this.ports.kept.forget().catch(() => undefined)
  }

  private panel = (): CompanionProfilePanel | undefined => this.state.get().data?.panels[0]

  private input(values: FormValues): FormValues {
    const fields = this.panel()?.action?.fields ?? []
    const own = fields.filter(({ id }) => id !== 'modelChain' && id in values).map(({ id }) => [id, values[id]])
    const { modelChain, followsDefault } = values
    const hasChain = typeof modelChain === 'string' && modelChain !== '' && followsDefault !== true
    return { ...Object.fromEntries(own), ...(hasChain && { modelChain }) }
  }

  /** What the user has entered stays; a chain of the computer's follows what the computer says now. */
  private withDefaults(data: CompanionProfileData): FormValues {
    const [panel] = data.panels
    const proposed = this.panel()?.values
    // A request whose end nobody knows must go out again as it was.
    const isOwn = ([id, value]: [string, unknown]) =>
      this.open !== null || (this.hasOwnModels && id === 'modelChain') || value !== proposed?.[id]
    const entered = Object.fromEntries(Object.entries(this.state.get().values).filter(isOwn))
    const values = { ...panel?.values, ...entered }
    if (values.followsDefault !== true || this.hasOwnModels) return values
    return { ...values, modelChain: panel?.creationModelChain ?? NO_CHAIN }
  }

  private change(more: Partial<CompanionCreationState>): void {
    this.state.set((state) => ({ ...state, ...more }))
  }
}
