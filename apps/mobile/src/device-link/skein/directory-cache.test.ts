/*
 * Stores one device's directory and reads it back under changed conditions: with another seed,
 * with altered text, after its lifetime and after clearing.
 */
import { CERT_LIFETIME_MS } from 'tamber-shared/skein'
import type { SkeinDirectoryDevice } from 'tamber-shared/skein/certificates'
import { createTestService } from 'tamber-shared/skein/client/testing/test-service'
import { toBase64Url } from 'tamber-shared/skein/encodings'
import { expect, onTestFinished, test, vi } from 'vitest'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { clearMobileSkeinDirectories, readMobileSkeinDirectory, writeMobileSkeinDirectory } from './directory-cache'

test('a stored directory is believed while it is whole, not too old, and written by this phone itself', async () => {
  const { client: api, certificate } = await createTestService().addDevice('phone')
  const owner = { api, seed: toBase64Url(new Uint8Array(32).fill(1)) }
  const device: SkeinDirectoryDevice = {
    certificate,
    name: 'Phone',
    online: true,
    remoteControlEnabled: false,
    capabilities: [],
  }
  const at = Date.now()
  // Both writes start at once and run in the order of the calls, so the list with the device lands
  // last and is the one read back.
  await Promise.all([writeMobileSkeinDirectory(owner, []), writeMobileSkeinDirectory(owner, [device])])
  expect(await readMobileSkeinDirectory(owner)).toMatchObject({ devices: [device] })
  expect(await readMobileSkeinDirectory({ api, seed: toBase64Url(new Uint8Array(32).fill(2)) })).toBeNull()
  // 513 is one over the limit, so the list is refused although each entry would pass alone.
  await expect(writeMobileSkeinDirectory(owner, Array(513).fill(device))).rejects.toThrow('UNTRUSTED_DIRECTORY')

  const [key = ''] = (await keyValueStore.getAllKeys()).filter((name) => name.startsWith('zephyn.skein.directory.'))
  const text = (await keyValueStore.getItem(key)) as string
  // Still valid JSON with the same certificate: only the MAC can tell that the name was changed.
  await keyValueStore.setItem(key, text.replace('"Phone"', '"Ghost"'))
  expect(await readMobileSkeinDirectory(owner)).toBeNull()
  await keyValueStore.setItem(key, text)
  // The genuine text is back in place, so the age alone decides now. The extra minute covers the
  // time between taking `at` and the write stamping its record.
  vi.useFakeTimers({ now: at + CERT_LIFETIME_MS + 60_000 })
  onTestFinished(() => void vi.useRealTimers())
  expect(await readMobileSkeinDirectory(owner)).toBeNull()
  await clearMobileSkeinDirectories()
  expect(await keyValueStore.getItem(key)).toBeNull()
})
