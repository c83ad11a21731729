import { digestOf } from 'tamber-shared/digest'
import { deleteSecureItem, getSecureItem, setSecureItem } from '@/auth/secure-storage'
import { errorCode } from '@/lib/coded-error'
import { log } from '@/lib/log'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { type RelayConfiguration, type RelaySecrets, readRelayConfiguration, readRelaySecrets } from './relay-records'

/** Secure stores take short keys of plain letters only. */
const hashOf = (accountKey: string) => digestOf(accountKey).slice(0, 32)
const configurationKey = (accountKey: string, version = 2) =>
  `zephyn.mobile.self-hosted-relay.v${version}.${accountKey}`
const secretsKey = (accountKey: string, version = 2) =>
  `zephyn.selfHostedRelay.credential.v${version}.${hashOf(accountKey)}`

export const warn = (message: string, error: unknown) =>
  log('warn', 'device-link', message, { error: errorCode(error) ?? (error as Error | null)?.name ?? 'unknown' })

export const readStoredConfiguration = async (accountKey: string): Promise<RelayConfiguration | null> =>
  readRelayConfiguration(await keyValueStore.getItem(configurationKey(accountKey)))

export async function readStoredRelay(accountKey: string) {
  const configuration = await readStoredConfiguration(accountKey)
  return configuration && { configuration, secrets: await readStoredSecrets(accountKey) }
}

export const readStoredSecrets = async (accountKey: string): Promise<RelaySecrets | null> =>
  readRelaySecrets(await getSecureItem(secretsKey(accountKey)))

export const storeSecrets = (accountKey: string, secrets: RelaySecrets): Promise<void> =>
  setSecureItem(secretsKey(accountKey), JSON.stringify(secrets), { thisDeviceOnly: true })

/** Both records or neither: the secrets of one relay must never stand beside the address of another. */
export async function storeRelay(
  accountKey: string,
  configuration: RelayConfiguration,
  secrets: RelaySecrets,
): Promise<void> {
  // What nobody can read any more must not keep the phone from joining anew.
  const earlier = await getSecureItem(secretsKey(accountKey)).catch(() => null)
  await storeSecrets(accountKey, secrets)
  try {
    await keyValueStore.setItem(configurationKey(accountKey), JSON.stringify(configuration))
  } catch (error) {
    const key = secretsKey(accountKey)
    await (earlier === null ? deleteSecureItem(key) : setSecureItem(key, earlier, { thisDeviceOnly: true })).catch(
      () => undefined,
    )
    throw error
  }
}

export async function removeStoredRelay(accountKey: string): Promise<void> {
  await keyValueStore.removeItem(configurationKey(accountKey))
  await deleteSecureItem(secretsKey(accountKey)).catch((error) =>
    warn('self-hosted relay credential cleanup failed', error),
  )
}

/** Earlier versions knew no signatures: what they stored opens nothing any more. */
export async function removeUnsignedRelay(accountKey: string): Promise<void> {
  try {
    const key = configurationKey(accountKey, 1)
    if ((await keyValueStore.getItem(key)) === null) return
    await deleteSecureItem(secretsKey(accountKey, 1))
    await keyValueStore.removeItem(key)
    log('info', 'device-link', 'discarded self-hosted relay settings from before device signatures')
  } catch (error) {
    warn('legacy self-hosted relay cleanup failed', error)
  }
}
