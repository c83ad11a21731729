/*
 * Stores two keys, runs the removal and reads both back. They differ only after 'shared-task.', so
 * a prefix cut shorter would take the seen marker too.
 */
import { expect, test } from 'vitest'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { removeLegacyClipboardInvitationHistory } from './clipboard-history'

test('what earlier versions kept of the clipboard goes, and nothing else', async () => {
  const [kept, gone] = ['zephyn.mobile.shared-task.seen', 'zephyn.mobile.shared-task.clipboard-history.v1.ada']
  for (const key of [kept, gone]) await keyValueStore.setItem(key, 'x')
  await removeLegacyClipboardInvitationHistory()
  expect([await keyValueStore.getItem(kept), await keyValueStore.getItem(gone)]).toEqual(['x', null])
})
