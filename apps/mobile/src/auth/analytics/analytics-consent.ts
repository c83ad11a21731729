import { Listeners } from '@/lib/listeners'
import { asRecord, parseJson, readFlag } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { keyValueStore } from '@/platform/storage/key-value-store'

const KEY = 'zephyn.mobile.analytics.consent'

export interface AnalyticsConsentState {
  consent: boolean
  enabled: boolean
  enabledCustomized: boolean
}

interface ConsentRecord {
  consent: boolean
  /** Null without a choice of the user's own; analytics then goes with the consent. */
  enabledOverride: boolean | null
}

let record: ConsentRecord = { consent: false, enabledOverride: null }
/** Whether anything is stored; a store that cannot be read counts as yes, so that nothing is taken for granted. */
let isStored = false
let isHydrated = false
let hydration: Promise<void> | null = null
const commits = createSerialQueue()
const listeners = new Listeners()

export function getAnalyticsConsentState(): AnalyticsConsentState {
  const { consent, enabledOverride } = record
  return { consent, enabled: enabledOverride ?? true, enabledCustomized: enabledOverride !== null }
}

export function isAnalyticsAllowed(): boolean {
  const { consent, enabled } = getAnalyticsConsentState()
  return consent && enabled
}

export function subscribeAnalyticsConsent(listener: () => void): () => void {
  return listeners.add(listener)
}

export async function hydrateAnalyticsConsent(): Promise<AnalyticsConsentState> {
  if (!isHydrated) {
    hydration ??= readRecord().finally(() => {
      hydration = null
    })
    await hydration
  }
  return getAnalyticsConsentState()
}

async function readRecord(): Promise<void> {
  const text = await keyValueStore.getItem(KEY).catch(() => '')
  const stored = asRecord(parseJson(text ?? ''))
  record = { consent: stored?.consent === true, enabledOverride: readFlag(stored?.enabled) }
  isStored = text !== null
  isHydrated = true
  listeners.emit()
}

/** Stores a change and then takes it over; null leaves everything as it is. */
async function commit(change: (current: ConsentRecord) => ConsentRecord | null): Promise<boolean> {
  await hydrateAnalyticsConsent()
  return commits(async () => {
    const next = change(record)
    if (!next) return false
    const { consent, enabledOverride } = next
    await keyValueStore.setItem(KEY, JSON.stringify({ consent, enabled: enabledOverride ?? undefined }))
    record = next
    isStored = true
    listeners.emit()
    return true
  })
}

export async function acceptPrivacyConsent(): Promise<void> {
  await commit((current) => (current.consent ? null : { ...current, consent: true }))
}

export async function setAnalyticsEnabled(enabled: boolean): Promise<void> {
  await commit((current) => (current.enabledOverride === enabled ? null : { ...current, enabledOverride: enabled }))
}

export async function clearAnalyticsEnabledOverride(): Promise<void> {
  await commit((current) => (current.enabledOverride === null ? null : { ...current, enabledOverride: null }))
}

/** Also writes where nothing was stored, so that signing out is not mistaken for a phone that was never asked. */
export async function clearAnalyticsConsent(): Promise<void> {
  await commit((current) => (current.consent || !isStored ? { ...current, consent: false } : null))
}

/** A login from before consent was recorded was given under the same terms. True when this call recorded it. */
export function migrateExistingLoginAsConsented(): Promise<boolean> {
  return commit((current) => (isStored ? null : { ...current, consent: true }))
}
