import { keyValueStore } from '@/platform/storage/key-value-store'

const PREFIX = 'zephyn.mobile.shared-task.clipboard-history.v1.'

/** Earlier versions kept the invitations that they had seen on the clipboard. Nobody needs them any more. */
export async function removeLegacyClipboardInvitationHistory(): Promise<void> {
  const keys = (await keyValueStore.getAllKeys()).filter((key) => key.startsWith(PREFIX))
  if (keys.length > 0) await keyValueStore.multiRemove(keys)
}
