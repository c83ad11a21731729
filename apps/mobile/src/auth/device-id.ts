import { SingleFlight } from '@/lib/single-flight'
import { randomUuid } from '@/platform/device/crypto'
import { getSecureItem, setSecureItem } from './secure-storage'

export const DEVICE_ID_KEY = 'zqt.mobile.deviceId'
const creation = new SingleFlight<'device-id', string>()

/**
 * The phone's own id, made when there is none. Tokens are bound to it, so a new one signs every saved account out:
 * it is read a second time before it is replaced, since one failed read says nothing about what is stored.
 */
export function ensureDeviceId(): Promise<string> {
  return creation.run('device-id', async () => {
    const read = () => getSecureItem(DEVICE_ID_KEY).catch(() => null)
    const stored = (await read()) || (await read())
    if (stored) return stored
    const created = randomUuid()
    await setSecureItem(DEVICE_ID_KEY, created)
    return created
  })
}

/** Also true when the store cannot be read: only a read that finds nothing proves that there is none. */
export async function hasStoredDeviceId(): Promise<boolean> {
  try {
    return Boolean(await getSecureItem(DEVICE_ID_KEY))
  } catch {
    return true
  }
}
