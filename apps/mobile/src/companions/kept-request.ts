import { getMobileAuthOwner } from '@/auth/auth-owner'
import { parseJson } from '@/lib/read-record'
import { keyValueStore } from '@/platform/storage/key-value-store'

const PREFIX = 'zephyn.mobile.companionRequests.v1.'

/**
 * A request that must have its effect once or not at all. It is kept before it goes out and until its end is known, so
 * that the app can ask what became of it after it was closed or killed.
 */
export interface KeptRequest<Request> {
  read(): Promise<Request | null>
  /** Rejects when it could not be kept: then nothing may go out. */
  keep(request: Request): Promise<void>
  forget(): Promise<void>
}

export function keptRequest<Request>(
  kind: string,
  deviceId: string,
  parse: (value: unknown) => Request | null,
): KeptRequest<Request> {
  const key = `${PREFIX}${getMobileAuthOwner().accountKey}.${kind}.${deviceId}`
  return {
    read: async () => parse(parseJson((await keyValueStore.getItem(key)) ?? '')),
    keep: (request) => keyValueStore.setItem(key, JSON.stringify(request)),
    forget: () => keyValueStore.removeItem(key),
  }
}

export async function forgetKeptRequests(): Promise<void> {
  const keys = await keyValueStore.getAllKeys()
  await keyValueStore.multiRemove(keys.filter((key) => key.startsWith(PREFIX)))
}
