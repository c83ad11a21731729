import { getMobileAuthOwner } from '@/auth/auth-owner'
import { keyValueStore } from '@/platform/storage/key-value-store'

/** Computers of earlier versions remember no workers: for them the phone does, in the same form. */
const PREFIX = 'zephyn.team.roles.v1:'

export const phoneRolesKey = (deviceId: string) => `${PREFIX}${getMobileAuthOwner().accountKey}:${deviceId}`

export async function clearPhoneRoles(): Promise<void> {
  const keys = await keyValueStore.getAllKeys()
  await keyValueStore.multiRemove(keys.filter((key) => key.startsWith(PREFIX)))
}
