import { getActiveSelfHostedRelay, isSkeinOnlyRoute } from '@/auth/self-hosted-relay'
import { getOfficialSkeinApiBaseUrl } from '@/auth/session-realm'
import { CodedError, errorCode } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { SingleFlight } from '@/lib/single-flight'
import { createStore, type ReadableStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { MobileSkeinEngine } from './skein-engine'

export interface MobileSkeinPreferences {
  readonly ready: boolean
  readonly enabled: boolean
  readonly onlyEncrypted: boolean
  /** One more at every change: work that began before it is given up. */
  readonly generation: number
}
type Choice = Pick<MobileSkeinPreferences, 'enabled' | 'onlyEncrypted'>

const KEY = 'zephyn.mobile.skein.preferences.v1'
const UNREADABLE = 'SKEIN_PREFERENCES_UNREADABLE'
const OFF: Choice = { enabled: false, onlyEncrypted: false }

/** Of this phone, whoever is signed in. */
const preferences = createStore<MobileSkeinPreferences>({ ready: false, ...OFF, generation: 0 })
const write = createSerialQueue()
const loading = new SingleFlight<'load', void>()
let isLost = false

/** What the user has chosen is stored and can't be read: nothing connects until they choose anew. */
export const isMobileSkeinChoiceLost = (): boolean => isLost

const publish = ({ enabled, onlyEncrypted }: Choice) => {
  isLost = false
  preferences.set(({ generation }) => ({ ready: true, enabled, onlyEncrypted, generation: generation + 1 }))
}

export const getMobileSkeinPreferences = preferences.get
export const subscribeMobileSkeinPreferences = preferences.subscribe
/** For whatever begins anew when the user changes them. Nothing went anywhere before they were read: that is no change. */
export const mobileSkeinScope: ReadableStore<number> = {
  get: () => Math.max(1, preferences.get().generation),
  subscribe: preferences.subscribe,
}
export const useMobileSkeinPreferences = (): MobileSkeinPreferences => useStore(preferences)

/** Rejects while the stored record can't be read; the next call reads it again. */
export async function waitForMobileSkeinPreferences(): Promise<void> {
  if (!preferences.get().ready)
    await loading.run('load', async () => {
      const text = await keyValueStore.getItem(KEY)
      try {
        publish(readRecord(text))
      } catch (error) {
        isLost = true
        throw error
      }
    })
}

function readRecord(text: string | null): Choice {
  if (text === null) return OFF
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch (cause) {
    throw new CodedError(UNREADABLE, UNREADABLE, { cause })
  }
  const { version, enabled, onlyEncrypted } = asRecord(value) ?? {}
  if (version !== 1 || typeof enabled !== 'boolean' || typeof onlyEncrypted !== 'boolean')
    throw new CodedError(UNREADABLE)
  return { enabled, onlyEncrypted }
}

/** In force at once, and taken back when it can't be stored. */
export function setMobileSkeinPreferences(change: Partial<Choice>): Promise<void> {
  return write(async () => {
    await waitForMobileSkeinPreferences().catch((error) => {
      // A record that nobody can read must not lock the phone out for good: switching off begins a new one.
      if (change.enabled !== false || errorCode(error) !== UNREADABLE) throw error
    })
    const previous = preferences.get()
    const { enabled, onlyEncrypted } = { ...previous, ...change }
    const record = { version: 1, enabled, onlyEncrypted }
    if (previous.ready) publish(record)
    try {
      await keyValueStore.setItem(KEY, JSON.stringify(record))
    } catch (error) {
      if (previous.ready) publish(previous)
      throw error
    }
    if (!previous.ready) publish(record)
  })
}

/** Nothing may leave this phone in the clear; also while nobody knows yet what the user has chosen. */
export function mobileSkeinRequiresEncryption(): boolean {
  const { ready, enabled, onlyEncrypted } = preferences.get()
  return !ready || (enabled && onlyEncrypted) || isSkeinOnlyRoute(getActiveSelfHostedRelay())
}
export const mobileSkeinAllowsLegacy = (): boolean => preferences.get().ready && !mobileSkeinRequiresEncryption()

/** Whether the phone reaches its computers over the peer network now, and not over a plain relay. */
export function isMobileSkeinActive(): boolean {
  const { ready, enabled } = preferences.get()
  if (!ready || !MobileSkeinEngine.available()) return false
  const relay = getActiveSelfHostedRelay()
  // Until the relay's owner has let the phone in there is no certificate, and the plain relay carries everything.
  if (relay) return (enabled || isSkeinOnlyRoute(relay)) && !!relay.signing?.skein?.certificate
  return enabled && getOfficialSkeinApiBaseUrl() !== ''
}
