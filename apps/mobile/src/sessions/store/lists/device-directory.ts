/*
 * Holds two account-wide lists of computers: the identities that session lists are resolved
 * against, and the models that search offers. Each setter copies the fields it needs, compares
 * them entry by entry in order, and stays silent when nothing changed. New identities make the
 * session lists recompute, whereas new search models only emit on the core.
 */
import type { NamedDevice } from '@/labels/computers/device-identity'
import { shallowRecordEqual } from '../record-equality'
import type { SessionParts } from '../session-parts'

/** A computer as the search across all of them offers it. */
export interface ConversationSearchDeviceModel {
  readonly canOpen: boolean
  readonly deviceId: string
  readonly name: string
  readonly state: string
}

/**
 * One shared array, so repeated reads before the directory has come return the same reference.
 */
const NO_DEVICES: readonly NamedDevice[] = []

/** The account's computers, as far as lists and search need to know them. */
export class DeviceDirectory {
  private readonly parts: Pick<SessionParts, 'core' | 'lists'>
  private searchModels: readonly ConversationSearchDeviceModel[] = []
  /** Null before the account's directory was read. */
  identities: readonly NamedDevice[] | null = null

  constructor(parts: Pick<SessionParts, 'core' | 'lists'>) {
    this.parts = parts
  }

  getDeviceIdentity = (): readonly NamedDevice[] => this.identities ?? NO_DEVICES
  setDeviceIdentity(devices: readonly NamedDevice[]): void {
    const next = devices.map(({ deviceId, name }) => ({ deviceId, name }))
    // A first directory passes even when it is empty, since the lists treat null and empty
    // differently.
    if (this.identities && sameEntries(this.identities, next)) return
    this.identities = next
    this.parts.lists.recompute()
  }

  getConversationSearchDeviceModels = (): readonly ConversationSearchDeviceModel[] => this.searchModels
  setConversationSearchDeviceModels(models: readonly ConversationSearchDeviceModel[]): void {
    const next = models.map(({ canOpen, deviceId, name, state }) => ({ canOpen, deviceId, name, state }))
    if (sameEntries(this.searchModels, next)) return
    this.searchModels = next
    this.parts.core.emit()
  }

  clear(): void {
    // With null, the session lists skip identity resolution altogether. Nothing is recomputed or
    // emitted from here.
    this.identities = null
    this.searchModels = []
  }
}

const sameEntries = (a: readonly object[], b: readonly object[]) =>
  a.length === b.length && a.every((entry, at) => shallowRecordEqual(entry, b[at] as object))
